// All that a model can call: one row for each tool says everything that others need to know of it. What models are told of it
// and what it does stands in core/tools/, which doesn't compile without any of them.

/** Whose data a tool reads, where that isn't the open board's: the user has to have asked for it. */
export type Source = 'Gmail' | 'Dropbox' | 'Other boards';

export type ToolTraits = {
  /** What the user reads of a call. */
  readonly says: string;
  readonly source?: Source;
  /** It is refused where the user keeps the board out of the request. */
  readonly ofBoard?: true;
  /** It changes something, so it waits for nobody else's change, and for the user where he wants to be asked: by this question. */
  readonly asks?: string;
  /** It shows what came of a change whose end nobody knows. */
  readonly looks?: true;
  /** The small model may call it, too. */
  readonly narrow?: true;
  /** In which form the model keeps its answer, if not as it is: see `toolResult` and the receipts. */
  readonly kept?: 'change' | 'picture' | 'job';
};

/** In the order in which models are told of them. */
export const toolRows = {
  open_board: { says: 'Open another board', asks: 'Open another board?' },
  read_conversation: { says: 'Read earlier messages', narrow: true },
  use_current_board: { says: 'Go on with the open board', narrow: true },
  search_reference_records: { says: 'Search records of another board', ofBoard: true },
  list_boards: { says: 'Look for a board', source: 'Other boards', ofBoard: true },
  inspect_board: { says: 'Look at the board', ofBoard: true, looks: true, narrow: true },
  query_board: { says: 'Search the board', ofBoard: true, looks: true, narrow: true },
  app_capabilities: { says: 'Look up what the board can do', ofBoard: true, narrow: true },
  edit_board: { says: 'Change the board', ofBoard: true, asks: 'Change the board?', narrow: true, kept: 'change' },
  capture_board: { says: 'Take a picture of the board', ofBoard: true, looks: true, kept: 'picture' },
  read_video_frames: { says: 'Look at frames of the film' },
  search_email: { says: 'Search Gmail', source: 'Gmail' },
  read_email: { says: 'Read a mail', source: 'Gmail' },
  list_email_thread: { says: 'Read a conversation in Gmail', source: 'Gmail' },
  inspect_source_documents: { says: 'Look into attached documents', source: 'Gmail' },
  read_project_document: { says: 'Read a document', source: 'Gmail' },
  register_download_links: { says: 'Note links to files' },
  list_project_sources: { says: 'Go through the files that were found' },
  inspect_dropbox_root: { says: 'Look through a folder in Dropbox', source: 'Dropbox' },
  list_dropbox_folders: { says: 'List folders in Dropbox', source: 'Dropbox' },
  list_dropbox_files: { says: 'List files in Dropbox', source: 'Dropbox' },
  search_dropbox_files: { says: 'Search Dropbox', source: 'Dropbox' },
  import_sources: { says: 'Add files to the board', ofBoard: true, asks: 'Add these files to the board?' },
  upload_dropbox: {
    says: 'Upload files to Dropbox',
    source: 'Dropbox',
    ofBoard: true,
    asks: 'Upload these files to Dropbox?',
  },
  inspect_job: { says: 'Check an earlier step', narrow: true, kept: 'job' },
} as const satisfies Record<string, ToolTraits>;

export type ToolName = keyof typeof toolRows;
export const toolNames = Object.keys(toolRows) as ToolName[];

/** Models also call what there isn't. */
export const isTool = (name: string): name is ToolName => Object.hasOwn(toolRows, name);
export const toolRow = (name: string): ToolTraits | undefined => (isTool(name) ? toolRows[name] : undefined);
