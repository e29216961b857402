// The marks of the services. Those of the models are drawn here; one follows the colour of the text.

import { make } from '../../../../page/elements.ts';
import type { CardName } from './card.ts';

const svg = 'http://www.w3.org/2000/svg';

/** One shape, turned around the middle. */
function turned(shape: string, times: number, className: string): SVGSVGElement {
  const mark = document.createElementNS(svg, 'svg');
  mark.setAttribute('viewBox', '-12 -12 24 24');
  mark.classList.add('assistant-mark', className);
  mark.ariaHidden = 'true';
  for (let turn = 0; turn < times; turn++) {
    const part = document.createElementNS(svg, 'path');
    part.setAttribute('d', shape);
    part.setAttribute('transform', `rotate(${(turn * 360) / times})`);
    mark.append(part);
  }
  return mark;
}

const drawings: Record<CardName, () => Element> = {
  gmail: () => make('img', { className: 'assistant-mark', src: 'assets/gmail.png', alt: '' }),
  dropbox: () => make('img', { className: 'assistant-mark', src: 'assets/dropbox.svg', alt: '' }),
  chatgpt: () => turned('M-4.6-2.7V-7a4.4 4.4 0 0 1 8.3-2L-4.6-4.2M0-5.3l4.6 2.6v5.4', 6, 'chatgpt'),
  anthropic: () => turned('M0-2V-10', 12, 'anthropic'),
};

export const markOf = (name: CardName): Element => drawings[name]();
