// The dialogs through which a record takes a new medium.

import { sentence } from '../../../bridge/bridge.ts';
import type { Provider } from '../../../imports/hosts.ts';
import type { SharedLink } from '../../../imports/shared-file.ts';
import { button, cancelButton, confirmByEnter, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { labelled } from '../../../page/inputs.ts';
import { holds } from '../../field-types.ts';
import { detectSource } from '../../records/shared-links.ts';
import type { Column, Row } from '../../table.ts';
import { isLocked, table } from '../state/tables.ts';
import { providerNames, sourceImport } from './source-import.ts';
import { attach, isFull, pickMedia, requireSourceField, sourceAddress, uploadLocal } from './versions.ts';

/**
 * Each choice closes this dialog before it starts its own step, so two dialogs do not stand open
 * together. A locked table or a full record ends the call before anything is shown.
 */
export function addVersion(row: Row): void {
  if (isLocked() || isFull(row)) return;
  // The inner function may name dialog, which is declared further down, because it runs on a
  // click, after openDialog has returned. It hands on what next returns, so a promise from
  // uploadLocal still reaches the button.
  const leave = <Answer>(next: () => Answer) => {
    return () => {
      dialog.close();
      return next();
    };
  };
  const fromBoard = (): void => pickMedia('Add media version', (itemId) => attach(row, itemId));
  const dialog = openDialog(
    'Add a version',
    make('p', {}, 'The new file becomes the next version in this row; previous versions stay in history.'),
    make(
      'div',
      { className: 'record-choices' },
      button(
        'Upload a file',
        leave(() => uploadLocal(row)),
      ),
      button(
        'Use a shared link',
        leave(() => editSource(row)),
      ),
      button('Use media already on the board', leave(fromBoard)),
    ),
    make('footer', {}, cancelButton()),
  );
}

/** Asks for a shared link, or a file, that becomes the record's next version. */
export function editSource(row: Row, field?: Column): void {
  // Checked here as well as in addVersion, because the source cell opens this dialog directly.
  if (isLocked() || isFull(row)) return;
  requireSourceField(field);
  // Without a field, the first source column lends its address to the input. The upload and the
  // import still receive field as it was passed, so undefined stays undefined there.
  const column = field ?? table().columns.find(({ type }) => holds(type) === 'source');
  const url = make('input', { type: 'url', value: column ? sourceAddress(row, column) : '', autocomplete: 'off' });
  const provider = make('p', { role: 'status' }, 'Dropbox, Google Drive or Frame.io');
  const fault = make('p', { className: 'field-error', role: 'alert', hidden: true });
  // Detection runs again on each input, so the line below names the provider while the user types.
  // The old fault goes at the first change, since it spoke of the previous text.
  url.addEventListener('input', () => {
    const found = sourceIn(url.value);
    provider.textContent = found ? providerNames[found.provider] : 'Supported: Dropbox, Google Drive and Frame.io';
    provider.hidden = false;
    fault.hidden = true;
  });
  const upload = (): Promise<void> => {
    dialog.close();
    return uploadLocal(row, field);
  };
  // A link that is not recognised leaves the dialog open with the text in place. The dialog closes
  // after detectSource has succeeded, and before the import starts.
  const begin = (): unknown => {
    let source: SharedLink<Provider>;
    try {
      source = detectSource(url.value);
    } catch (error) {
      // The reason from detectSource is shown for text that parses as a URL. For empty text or
      // "abc", which do not parse, the plain request to paste a link says more.
      fault.textContent = url.value.trim() && URL.canParse(url.value) ? sentence(error) : 'Paste a shared file link.';
      fault.hidden = false;
      provider.hidden = true;
      return url.focus();
    }
    dialog.close();
    return sourceImport(row, source, field);
  };
  // Missing versions and an empty list both count as the first import. This changes the title and
  // the button, not what begin does.
  const isFirst = !row.versions?.length;
  const submit = button(isFirst ? 'Import to board' : 'Import new version', begin, { className: 'primary' });
  const dialog = openDialog(
    isFirst ? 'Add source' : 'Add a new version',
    ...[labelled('Shared file link', url), fault, provider],
    make(
      'p',
      {},
      'Shared downloadable media only. Importing a new link adds the next version in this row; previous versions stay in history.',
    ),
    make('footer', {}, button('Upload a file', upload, { className: 'source-upload' }), cancelButton(), submit),
  );
  // With the present address selected, a pasted link replaces it instead of joining it.
  url.select();
  confirmByEnter(url, submit);
}

/**
 * Half a link is normal while typing, so the throw becomes undefined here. The begin function
 * calls detectSource itself because it needs the reason.
 */
function sourceIn(text: string): SharedLink<Provider> | undefined {
  try {
    return detectSource(text);
  } catch {
    return undefined;
  }
}
