// What the assistant does, in words for the user: a line for each call of a tool.

import { type Fields, fields, isText } from '../../model/reading.ts';

const steps: Record<string, string> = {
  open_board: 'Open another board',
  read_conversation: 'Read earlier messages',
  use_current_board: 'Go on with the open board',
  search_reference_records: 'Search records of another board',
  list_boards: 'Look for a board',
  inspect_board: 'Look at the board',
  query_board: 'Search the board',
  app_capabilities: 'Look up what the board can do',
  edit_board: 'Change the board',
  capture_board: 'Take a picture of the board',
  read_video_frames: 'Look at frames of the film',
  search_email: 'Search Gmail',
  read_email: 'Read a mail',
  list_email_thread: 'Read a conversation in Gmail',
  inspect_source_documents: 'Look into attached documents',
  read_project_document: 'Read a document',
  register_download_links: 'Note links to files',
  list_project_sources: 'Go through the files that were found',
  inspect_dropbox_root: 'Look through a folder in Dropbox',
  list_dropbox_folders: 'List folders in Dropbox',
  list_dropbox_files: 'List files in Dropbox',
  search_dropbox_files: 'Search Dropbox',
  import_sources: 'Add files to the board',
  upload_dropbox: 'Upload files to Dropbox',
  inspect_job: 'Check an earlier step',
};

/** In characters. */
const longest = 100;

export function stepText(tool: string, args: Fields): string {
  const step = steps[tool] ?? tool;
  const { query, plan } = args;
  const { summary } = fields(plan);
  if (isText(summary) && summary.trim()) return summary.slice(0, longest);
  return isText(query) && query.trim() ? `${step} for “${query.slice(0, longest)}”` : step;
}
