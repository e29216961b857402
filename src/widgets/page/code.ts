// The code editor of a widget: a text each for its HTML, CSS and JavaScript, one of them in view.

import { limits, type Widget } from '../../model/scene.ts';
import { make } from '../../page/elements.ts';
import { fillField } from '../../text/page/selection.ts';

const parts = { html: 'HTML', css: 'CSS', js: 'JavaScript' } as const;
type Part = keyof typeof parts;
type Code = Pick<Widget, Part>;

export type CodeEditor = {
  readonly element: HTMLElement;
  fill(code: Code): void;
  /** What has been typed. */
  code(): Code;
  /** Locked, it can only be read. */
  lock(isLocked: boolean): void;
  /** Puts the cursor in it. */
  write(): void;
};

/** `typed` is told of each key stroke, `left` when a text is left. */
export function codeEditor(code: Code, typed: () => void, left: () => void): CodeEditor {
  const names = Object.keys(parts) as Part[];
  const areas = {} as Record<Part, HTMLTextAreaElement>;
  const tabs = {} as Record<Part, HTMLButtonElement>;
  for (const part of names) {
    areas[part] = make('textarea', {
      ...{ placeholder: `Click to add ${parts[part]} code…`, ariaLabel: `${parts[part]} code` },
      ...{ maxLength: limits.widgetPart, spellcheck: false, oninput: typed, onblur: left },
    });
    const onclick = (): void => {
      choose(part);
      areas[part].focus({ preventScroll: true });
    };
    tabs[part] = make('button', { type: 'button', className: 'small bare', onclick }, parts[part]);
  }
  const choose = (chosen: Part): void => {
    for (const part of names) {
      areas[part].hidden = part !== chosen;
      tabs[part].ariaPressed = String(part === chosen);
    }
  };
  const fill = (code: Code): void => {
    for (const part of names) fillField(areas[part], code[part]);
  };
  choose('html');
  fill(code);
  return {
    element: make(
      'div',
      { className: 'widget-code-editor' },
      make('nav', {}, ...Object.values(tabs)),
      ...Object.values(areas),
    ),
    fill,
    lock(isLocked) {
      for (const part of names) areas[part].readOnly = isLocked;
    },
    write: () => areas.html.focus({ preventScroll: true }),
    code: () => ({ html: areas.html.value, css: areas.css.value, js: areas.js.value }),
  };
}
