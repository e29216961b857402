import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { startTestService } from '../../../tests/service.ts';
import { invitationLink, invitations, invite, withdraw } from '../service/invitations.ts';
import { createCloudFetch } from './cloud-fetch.ts';
import { serviceAddress } from './service-address.ts';
import { teamDoor } from './team-door.ts';

const team = await startTestService();
afterAll(team.stop);
team.member('Mara');
invite(team.service, 'jon@northlight.example');
const [invitation] = invitations(team.service);
const link = invitationLink(team.service, invitation!);
const { host } = new URL(team.origin);

function openDoor() {
  const profile = mkdtempSync(join(tmpdir(), 'quillfen-door-'));
  const address = serviceAddress('', profile, { PELLITON_TEST_PROFILE: profile });
  address.origin = async () => address.team || 'http://127.0.0.1:9';
  return { address, door: teamDoor(createCloudFetch(fetch), address) };
}

test('an invitation leads to its team, and back', async () => {
  const { address, door } = openDoor();
  await door.join(` ${link}\n`);
  expect([address.expected(), door.team().name]).toEqual([team.origin, host]);
  expect(link).toContain(door.invited());
  door.leave();
  expect([address.team, door.team(), door.invited()]).toEqual(['', { name: '', last: host }, undefined]);
  door.goBack();
  expect(address.team).toBe(team.origin);
});

test('what leads to no team changes nothing', async () => {
  const { address, door } = openDoor();
  const noInvitation = 'This isn’t an invitation. Copy the whole link once more.';
  const notFromHere = 'This link only opens on the computer that made it. Ask for one with https:// in front.';
  for (const [pasted, reason] of [
    ['Lunch on Friday?', noInvitation],
    ['https://northlight.example/holiday-plan', noInvitation],
    [link.slice(0, -1), noInvitation],
    ['http://boards.northlight.example', notFromHere],
    [link.replace(/.{22}$/, 'of-another-computer-00'), notFromHere],
    ['http://127.0.0.1:9/', notFromHere],
    ['PN1.eyJzZXJ2ZXIiOiJodHRwczovL2EuYiJ9', 'This invitation is to a board on somebody’s computer.'],
    ['boards.invalid', 'boards.invalid doesn’t answer. Try again in a moment.'],
  ] as const)
    await expect(door.join(pasted), pasted).rejects.toThrow(reason);
  expect([address.team, door.team().name]).toEqual(['', '']);
});

test('the address alone leads there, too', async () => {
  const { door } = openDoor();
  await door.join(team.origin);
  expect([door.team().name, door.invited()]).toEqual([host, undefined]);
  withdraw(team.service, invitation!.email);
  await expect(openDoor().door.join(link)).rejects.toThrow('only opens on the computer that made it');
});
