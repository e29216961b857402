// The links of a profile: to open somebody else's, and to write one's own.

import { networks, readSocials } from '../../cloud/profile.ts';
import type { Profile } from '../../cloud/routes.ts';
import { isolated } from '../../model/isolated.ts';
import { make } from '../../page/elements.ts';
import { labelled } from '../../page/inputs.ts';
import { call, run } from '../../page/results.ts';
import { networkLabel, profileLinks } from '../links.ts';

export const linkButtons = (profile: Profile): HTMLElement[] =>
  profileLinks(profile).map(({ sign, name, url }) => {
    // An email is shown as the bare address, not as the `url` that opens it.
    const shown = name === 'Email' ? profile.email : url;
    const open = run(() => call(board.openLink(url)));
    return make(
      'button',
      { type: 'button', className: 'profile-link', title: `${isolated(name)} — ${shown}`, onclick: open },
      make('i', { ariaHidden: 'true' }, sign),
      make('span', {}, name),
      make('span', {}, shown),
    );
  });

/** `text` answers what the profile keeps of the fields. */
export function socialFields(socials: string): { element: HTMLElement; text(): string } {
  // Only the names in `networks` get a field, and `text` reads nothing but the fields. A link
  // under another name is therefore not in what is saved.
  const links = readSocials(socials);
  const fields = networks.map((name) => {
    const input = make('input', { type: 'url', maxLength: 220, placeholder: 'https://', value: links[name] ?? '' });
    return { name, input };
  });
  // Unfolded from the start if there is a link to see, folded if there is none.
  const element = make(
    'details',
    { className: 'profile-socials folds', open: Object.keys(links).length > 0 },
    make('summary', {}, 'Social links'),
    ...fields.map(({ name, input }) => labelled(networkLabel(name), input)),
  );
  return {
    element,
    // Reads the fields anew at each call. Values are trimmed and blank ones left out: with only
    // the first field filled the object has one key, with none it is `{}`.
    text: () =>
      JSON.stringify(
        Object.fromEntries(
          fields.flatMap(({ name, input }) => (input.value.trim() ? [[name, input.value.trim()]] : [])),
        ),
      ),
  };
}
