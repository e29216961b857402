// Markup as text. Whatever is put into a template is escaped, unless it is markup itself:
//
//   html`<li>${name} ${isOwner && html`<small>Owner</small>`}</li>`

export class Markup {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

type Part = Markup | string | number | false | null | undefined | readonly Part[];

const signs: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

export function html(written: TemplateStringsArray, ...parts: Part[]): Markup {
  return new Markup(written.map((text, at) => text + (at < parts.length ? shown(parts[at]) : '')).join(''));
}

function shown(part: Part): string {
  if (part instanceof Markup) return part.text;
  if (Array.isArray(part)) return part.map(shown).join('');
  return part === false || part == null ? '' : String(part).replace(/[&<>"']/g, (sign) => signs[sign]!);
}
