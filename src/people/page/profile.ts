// What people tell of themselves: somebody else's profile, and one's own to write.

import type { Profile, ProfileFields } from '../../cloud/routes.ts';
import { announcement, openList } from '../../page/announcement.ts';
import { make } from '../../page/elements.ts';
import { labelled } from '../../page/inputs.ts';
import { call } from '../../page/results.ts';
import { avatar } from './avatar.ts';
import { cropField } from './crop-field.ts';
import { faultLine, fillLater, openPeopleDialog } from './dialog.ts';
import { signedIn } from './news.ts';
import { linkButtons, socialFields } from './profile-links.ts';

/** A team board, which has no `kind`, or a conversation: whoever is there too may see the profile. */
export type Place = { readonly id: string; readonly kind?: 'direct' | 'group' | undefined };

/** The user has changed his own. */
export const profileChanged = announcement();

/** Each finds the conversation with somebody, where there are conversations between people, and answers the way there. */
export const writers = openList<(id: string) => Promise<() => void>>();

/**
 * The `kind` decides both the method and the name under which the id is sent. Without a `user` the
 * request is for one's own profile.
 */
const profileIn = ({ id, kind }: Place, data: { user?: string }) =>
  call(
    kind ? board.direct('profile', { conversationId: id, ...data }) : board.chat('profile', { boardId: id, ...data }),
  );

/**
 * Has to choose as `profileIn` does, so that a profile is saved where it was read.
 */
const saveIn = ({ id, kind }: Place, fields: ProfileFields) =>
  call(
    kind
      ? board.direct('profile-save', { conversationId: id, ...fields })
      : board.chat('profile-save', { boardId: id, ...fields }),
  );

/**
 * One's own id leads to the form, any other to a profile that can only be read.
 */
export function openProfile(id: string, place: Place): void {
  if (id === signedIn()) {
    openMyProfile(openPeopleDialog('Your profile', 'profile large'), place);
    return;
  }
  const dialog = openPeopleDialog('Profile', 'profile');
  void fillLater(
    dialog,
    'Loading profile…',
    () => profileIn(place, { user: id }),
    ({ profile }) => {
      const name = make('strong', { dir: 'auto' }, profile.name);
      const fault = faultLine();
      const head = make('div', { className: 'profile-head' }, avatar(profile), name);
      // One button for each writer, and none at all where nobody has registered one.
      for (const write of writers) {
        const message = async (): Promise<void> => {
          const show = await write(id);
          // Finding the conversation takes time. Whoever has closed the dialog meanwhile is not
          // led away from where he is now.
          if (!dialog.open) return;
          dialog.close();
          show();
        };
        head.append(fault.button('Message', message));
      }
      dialog.append(head, fault, ...linkButtons(profile));
    },
  );
}

/** One's own profile, as the account has it where there is no place. */
export function openMyProfile(dialog: HTMLDialogElement, place?: Place): void {
  // Reading and saving take the same way: both through the place, or both through the account.
  const read = (): Promise<{ profile: Profile }> => (place ? profileIn(place, {}) : call(board.accountProfile('get')));
  const save = (fields: ProfileFields): Promise<unknown> =>
    place ? saveIn(place, fields) : call(board.accountProfile('save', fields));
  void fillLater(dialog, 'Loading profile…', read, ({ profile }) => dialog.append(...editor(dialog, profile, save)));
}

function editor(
  dialog: HTMLDialogElement,
  profile: Profile,
  save: (fields: ProfileFields) => Promise<unknown>,
): HTMLElement[] {
  const field = (value: string, properties: Partial<HTMLInputElement>): HTMLInputElement => {
    const input = make('input', { dir: 'auto', ...properties });
    // After the properties, so that the type of the field is already set when it gets its value.
    input.value = value;
    return input;
  };
  const name = field(profile.name, { maxLength: 100, required: true });
  const email = field(profile.email, { type: 'email', maxLength: 254 });
  const website = field(profile.website, { type: 'url', maxLength: 500 });
  const socials = socialFields(profile.socials);
  const picture = cropField(profile.avatar);
  // On `close`, which comes after saving and after giving up alike, so the crop field is ended
  // either way.
  dialog.addEventListener('close', picture.end);

  const fault = faultLine();
  const send = make('button', { type: 'submit', className: 'primary' }, 'Save profile');
  const form = make(
    'form',
    { className: 'profile-form' },
    make(
      'div',
      {},
      labelled('Display name', name),
      labelled('Contact email', email),
      labelled('Website (https://)', website),
      socials.element,
    ),
    picture.element,
    make('footer', {}, fault, send),
  );
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    // A second submit does nothing while the button is disabled.
    if (send.disabled) return;
    send.textContent = 'Saving profile…';
    // Three cases: `undefined` for a picture that was not changed, an empty text for one that was
    // removed, and otherwise the new image.
    const avatar = picture.value();
    // The key `avatar` is left out only for `undefined`. A test for truth would drop the empty
    // text too, and a removed picture would never be reported.
    const profile = {
      ...{ name: name.value.trim(), email: email.value.trim(), website: website.value.trim() },
      ...{ socials: socials.text(), ...(avatar !== undefined && { avatar }) },
    };
    const isSaved = await fault.attempt(() => save(profile), send);
    // For success and failure alike. After a failure the dialog stays open with everything that
    // was typed, ready to be sent again.
    send.textContent = 'Save profile';
    if (!isSaved) return;
    dialog.close();
    // Told only once the service has accepted the profile, so nobody reads it anew too early.
    profileChanged.tell();
  });
  return [make('p', {}, 'Optional. These details are visible to people who share a board with you.'), form];
}
