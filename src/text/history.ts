// The undo steps of a text being edited. They belong to its record and outlive the editor, as long as nothing
// else changes the text meanwhile.

import { type RunKey, type Runs, runKeys, type StyledText } from './runs.ts';

export type StyleKey = RunKey | 'textAlign' | 'noteColor' | 'textRole';
export const styleKeys: readonly StyleKey[] = [...runKeys, 'textAlign', 'noteColor', 'textRole'];

export type Range = { readonly start: number; readonly end: number };

type Look = { text: string; textRuns: Runs | undefined; styles: Readonly<Record<string, unknown>> };
type State = Look & { range: Range | null };
type History = { undo: State[]; redo: State[]; left: Look };

const mostSteps = 100;
const histories = new WeakMap<StyledText, History>();

export function textHistory(record: StyledText) {
  let history = histories.get(record);
  if (!history || !same(history.left, look(record))) history = { undo: [], redo: [], left: look(record) };
  histories.set(record, history);
  const { undo, redo } = history;
  return {
    /** To be called before each change. */
    remember(range: Range | null): void {
      const state = { ...look(record), range };
      if (!undo.length || !same(undo.at(-1)!, state)) undo.push(state);
      if (undo.length > mostSteps) undo.shift();
      redo.length = 0;
    },
    /** To be called after each change: later ones by others end the history. */
    keep(): void {
      history.left = look(record);
    },
    /** Puts the record back, and answers what was selected; nothing when there is no step. */
    travel(direction: 'undo' | 'redo', range: Range | null): { range: Range | null } | undefined {
      const [from, to] = direction === 'undo' ? [undo, redo] : [redo, undo];
      const now = look(record);
      // A step that changed nothing, such as a style that was chosen and never typed in, is no step to the user.
      while (from.length && same(from.at(-1)!, now)) from.pop();
      const state = from.pop();
      if (!state) return undefined;
      to.push({ ...now, range });
      const { text, textRuns, styles } = state;
      for (const key of styleKeys) if (!(key in styles)) delete (record as Record<string, unknown>)[key];
      Object.assign(record, styles, { text, textRuns });
      if (!textRuns) delete record.textRuns;
      return { range: state.range };
    },
  };
}

function look(record: StyledText): Look {
  const styles = Object.fromEntries(Object.entries(record).filter(([key]) => (styleKeys as string[]).includes(key)));
  return { text: record.text ?? '', textRuns: record.textRuns, styles };
}

/** Runs are replaced and never written in, so most comparisons end at their identity. */
const same = (a: Look, b: Look): boolean =>
  a.text === b.text &&
  (a.textRuns === b.textRuns || JSON.stringify(a.textRuns ?? []) === JSON.stringify(b.textRuns ?? [])) &&
  styleKeys.every((key) => a.styles[key] === b.styles[key]);
