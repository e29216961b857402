// The meeting behind a token, as the online service has handed it out.

import { isDirect } from '../calls.ts';
import { directMeeting, type Line } from './direct-meeting.ts';
import type { Meeting, MeetingOptions } from './meeting.ts';

export async function openMeeting(options: MeetingOptions, line: Line): Promise<Meeting> {
  if (isDirect(options.token)) return directMeeting(options, line);
  const { hostedMeeting } = await import('./hosted-meeting.ts').catch((cause) => {
    throw new Error('The calling component could not load.', { cause });
  });
  return hostedMeeting(options);
}
