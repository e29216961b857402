// The board as the assistant is given it: everything but media, stills and the points of drawings.

import { annotationBounds, groupBounds } from '../../model/layout.ts';
import type { Annotation, Collection, Group, Item, Layer, Rect, Scene } from '../../model/scene.ts';
import { withSceneIndex } from '../../model/scene-index.ts';
import { editCollections, editKinds } from './edit-check.ts';

export type BoardContext = {
  readonly items: readonly Omit<Item, 'thumbnail'>[];
  readonly groups: readonly (Group & { readonly bounds: Readonly<Rect> })[];
  readonly layers: readonly Layer[];
  readonly annotations: readonly (Omit<Annotation, 'points'> & {
    readonly bounds: Readonly<Rect>;
    readonly pointCount: number;
  })[];
  readonly selected: readonly string[];
  readonly selectedGroups: readonly string[];
  readonly selectedAnnotations: readonly string[];
  readonly capabilities: {
    readonly collections: readonly Collection[];
    readonly kinds: typeof editKinds;
    readonly directExecution: true;
  };
};

type Ids = Iterable<string>;

type SeenDrawing = BoardContext['annotations'][number];

export function drawingContext(drawing: Readonly<Annotation>): SeenDrawing {
  const { points, ...rest } = drawing;
  return { ...rest, bounds: annotationBounds(drawing), pointCount: points.length };
}

/** Drawings are most of a full board: whoever tells of them bit by bit asks for the others alone. */
export const withoutDrawings = (scene: Scene) =>
  withSceneIndex(scene, () => ({
    // Boards of old have addresses in their items.
    items: scene.items.map(({ thumbnail, url, ...item }: Item & { url?: string }) => item),
    groups: scene.groups.map((group) => ({ ...group, bounds: groupBounds(scene, group) })),
    // The board's own are put in order and renamed in place: what an edit changed would look as before.
    layers: scene.layers.map((layer) => ({ ...layer })),
    capabilities: { collections: editCollections, kinds: editKinds, directExecution: true } as const,
  }));

export const boardContext = (
  scene: Scene,
  selected: Ids,
  selectedGroups: Ids,
  selectedAnnotations: Ids,
): BoardContext => ({
  ...withoutDrawings(scene),
  annotations: scene.annotations.map(drawingContext),
  selected: [...selected],
  selectedGroups: [...selectedGroups],
  selectedAnnotations: [...selectedAnnotations],
});
