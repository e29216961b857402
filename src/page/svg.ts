// SVG elements and their attributes.

const svg = 'http://www.w3.org/2000/svg';

export function svgNode<Tag extends keyof SVGElementTagNameMap>(
  tag: Tag,
  attributes: Record<string, string | number> = {},
): SVGElementTagNameMap[Tag] {
  // Plain `createElement` would make an HTML element of that name, which draws nothing.
  const element = document.createElementNS(svg, tag);
  write(element, attributes);
  return element;
}

/** An empty value takes the attribute away. */
export function write(element: Element, attributes: Record<string, string | number>): void {
  for (const name in attributes) {
    const value = String(attributes[name]);
    // A missing attribute counts as empty, and numbers are compared as text: 0 becomes `0`, which
    // isn't empty and so is set.
    if ((element.getAttribute(name) ?? '') === value) continue;
    if (value) element.setAttribute(name, value);
    else element.removeAttribute(name);
  }
}
