// Markup as text. Whatever is put into a template is escaped, unless it is markup itself:
//
//   html`<li>${name} ${isOwner && html`<small>Owner</small>`}</li>`
//
// What is read there, a name in Arabic for instance, also stays in one piece among the words around it.

import { isolated } from '../model/isolated.ts';

export class Markup {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

type Part = Markup | string | number | false | null | undefined | readonly Part[];

const signs: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

export function html(written: TemplateStringsArray, ...parts: Part[]): Markup {
  const isRead = (at: number): boolean => {
    const [, attribute] = /([\w-]+)="[^"]*$/.exec(written.slice(0, at + 1).join('')) ?? [];
    return !attribute || /^(title|aria-label|placeholder|alt)$/.test(attribute);
  };
  const filled = parts.map((part, at) =>
    shown(part, (text) => {
      const whole = isolated(text);
      return whole === text || isRead(at) ? whole : text;
    }),
  );
  return new Markup(String.raw({ raw: written }, ...filled));
}

function shown(part: Part, whole: (text: string) => string): string {
  if (part instanceof Markup) return part.text;
  if (Array.isArray(part)) return part.map((each) => shown(each, whole)).join('');
  return part === false || part == null ? '' : whole(String(part)).replace(/[&<>"']/g, (sign) => signs[sign]!);
}
