// The scene: the one document behind a board. Everything reads, edits, saves, sends and undoes these
// records. Fields of a record may be written in place; what hangs in a field (points, runs, rows,
// comments) is readonly and replaced whole, which makes finding a change cheap.
// `validateScene` in scene-validation.ts is the law: whatever it refuses can be neither saved nor opened.

import type { Points } from './points.ts';

export type Point = { x: number; y: number };
export type Size = { w: number; h: number };
export type Rect = Point & Size;

/** A screen point is the world point times `z` plus (`x`, `y`). Saved, but never synced or undone. */
export type Camera = Point & { z: number };

export type Scene = {
  /** Keys the board's colour library in the colour picker. */
  colorLibraryId: string;
  version: 1;
  /** Stacking order, bottom first, kept sorted by layer. */
  items: Item[];
  annotations: Annotation[];
  groups: Group[];
  /** The layer tree flattened, bottom to top. */
  layers: Layer[];
  camera: Camera;
  /** Project tables of a local board. */
  localTables?: unknown;
  /** What ties this board's comments and drawings to those of published review links. */
  reviewThreads?: unknown;
  /** Review links of another board, of which this one is a copy. */
  copiedReviews?: readonly string[];
};

export const itemTypes = ['image', 'video', 'audio', 'pdf', 'file', 'note'] as const;
type ItemType = (typeof itemTypes)[number];

export type Item = Rect &
  TextStyle & {
    id: string;
    type: ItemType;
    name: string;
    /** Degrees, clockwise, about the centre of the box. */
    rotation?: number;
    locked: boolean;
    groupId?: string | null;
    layerId?: string;

    /** Media: the key of the file in the core's asset registry. */
    assetId?: string;
    /** PDF: the page shown, from 1. Kept on this computer only. */
    page?: number;
    /** Video: the player as it was. Kept on this computer only. */
    playback?: Playback;
    /** Video: a still frame as a JPEG data URL. */
    thumbnail?: string;
    /** 2 once the thumbnail was made by the current thumbnail maker. */
    thumbnailVersion?: number;
    videoComments?: readonly ReviewComment[];
    reviewComments?: readonly ReviewComment[];
    frameio?: { readonly fileId: string; readonly lastFetch: number };
    /** Files that the assistant has brought: where from, the SHA-256 of their content, and which copy it is. */
    importSource?: string;
    importHash?: string;
    importCopyKind?: 'original' | 'review';

    /** Notes. A note carries at most one of checklist, widget and palette. */
    text?: string;
    /** Checklists: the colour of the text. */
    color?: string;
    noteColor?: string;
    reviewSource?: string;
    checklist?: Checklist;
    widget?: Widget;
    palette?: Palette;
  };

export type Playback = {
  readonly time: number;
  readonly muted: boolean;
  readonly loop: boolean;
  readonly paused: boolean;
  readonly volume: number;
  readonly unmutedVolume?: number;
};

export type ChecklistRow = { readonly id: string; readonly text: string; readonly checked: boolean };
export type Checklist = { readonly version: 1; readonly items: readonly ChecklistRow[] };
export type Widget = {
  readonly version: 1;
  readonly html: string;
  readonly css: string;
  readonly js: string;
  readonly presentation?: 'content' | 'frame';
};
type Palette = { readonly version: 1; readonly colors: readonly string[] };

export const fonts = ['Segoe UI', 'Arial', 'Georgia', 'Courier New'] as const;
export type Font = (typeof fonts)[number];

/** Styles of notes and canvas texts. An absent field means the default of its kind. */
export type TextStyle = {
  fontSize?: number;
  fontFamily?: Font;
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  strike?: boolean;
  textAlign?: 'left' | 'center' | 'right';
  /** The board text style that the record follows. */
  textRole?: 'heading' | 'subheading' | 'body';
  textRuns?: readonly TextRun[];
};

/** A style over part of a text, in UTF-16 code units. */
export type TextRun = { readonly start: number; readonly end: number } & (
  | { readonly key: 'bold' | 'italic' | 'underline' | 'strike'; readonly value: boolean }
  | { readonly key: 'fontSize'; readonly value: number }
  | { readonly key: 'fontFamily'; readonly value: Font }
  | { readonly key: 'color' | 'href'; readonly value: string }
);

export type ReviewReply = {
  readonly id: string;
  readonly author: string;
  readonly text: string;
  readonly created: number;
};

export type ReviewComment = {
  readonly id: string;
  readonly author: string;
  readonly text: string;
  /** Seconds; `end` only for a range. */
  readonly start: number;
  readonly end?: number | null;
  readonly created: number;
  readonly resolved: boolean;
  readonly replies?: readonly ReviewReply[];
  /** false: an internal note that review links never show. */
  readonly shared?: boolean;
  readonly reviewOrigin?: 'app' | 'guest';
};

export const annotationTypes = ['pen', 'highlighter', 'arrow', 'box', 'text'] as const;
export type AnnotationType = (typeof annotationTypes)[number];
export const shapes = ['box', 'ellipse', 'triangle', 'diamond'] as const;
export type Shape = (typeof shapes)[number];

/** A drawing or a canvas text. */
export type Annotation = TextStyle & {
  id: string;
  type: AnnotationType;
  /** World coordinates, or fractions of the parent's unrotated box when `parent` is set. */
  points: Points;
  color?: string;
  width: number;
  opacity?: number;
  /** The item it is attached to, and that item's width at the time: sizes scale with it. */
  parent?: string | null;
  baseWidth?: number | null;
  /** On a PDF: the page it belongs to. */
  page?: number | null;
  groupId?: string | null;
  locked?: boolean;
  rotation?: number;
  shape?: Shape;
  fill?: string;
  /** On a video, shown from `videoStart` until before `videoEnd`, in seconds. */
  videoStart?: number;
  videoEnd?: number;
  text?: string;
  textWidth?: number;
  textHeight?: number;
};

/** A frame on the board that holds items, drawings and other groups. */
export type Group = Point & {
  id: string;
  name: string;
  collapsed: boolean;
  keepEmpty?: boolean;
  /** When true, the frame keeps the size `w` × `h` instead of hugging its members. */
  manualFrame?: boolean;
  w?: number;
  h?: number;
  visible?: boolean;
  locked?: boolean;
  parentId?: string | null;
  color?: string;
  description?: string;
};

export type Layer = {
  id: string;
  name: string;
  visible?: boolean;
  locked?: boolean;
  color?: string;
  parentId?: string | null;
  /** Made for one item and named after it, until that item is put on a layer of the user's. */
  auto?: boolean;
  owner?: string;
};

/** What is compared, synced and undone. */
export type Collection = 'items' | 'groups' | 'annotations' | 'layers';
export const collections: readonly Collection[] = ['items', 'groups', 'annotations', 'layers'];

export const limits = {
  items: 5000,
  annotations: 50_000,
  groups: 5000,
  layers: 5000,
  points: 200_000,
  levels: 32,
  name: 200,
  runs: 2000,
  runEnd: 100_000,
  href: 4000,
  fontSize: { min: 8, max: 300 },
  textBox: { min: 1, max: 100_000 },
  strokeWidth: 1000,
  frame: 80,
  position: 100_000_000,
  checklistRows: 500,
  rowText: 4000,
  thumbnail: 150_000,
  widgetPart: 100_000,
  paletteColors: 8,
  comments: 10_000,
  replies: 1000,
  author: 80,
  commentText: 4000,
  seconds: 100_000_000,
  /** Of layers, checklist rows and changes. */
  id: 100,
} as const;

/** What a page knows of one media file. Pages never see file paths. */
export type Asset = {
  id: string;
  name: string;
  type: Exclude<ItemType, 'note'>;
  /** "pelmedia://asset/<id>"; `loadable` in src/page makes it one that pages can load. */
  url: string;
  hasAlpha?: boolean;
  /** Of a picture that has just been imported, if the core could tell. */
  size?: Size;
  /** Of a picture that is larger than its stills: how many pixels it has, upright. */
  large?: Size;
  /** Only on team boards, whose media arrive later. */
  availability?: 'queued' | 'loading' | 'ready' | 'failed';
  error?: string;
  /** How much of it has arrived, from 0 to 1. */
  progress?: number;
};
