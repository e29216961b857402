// A browser shows the address of each link at the edge of its window. In the application there are no addresses, so the
// links keep theirs to themselves and go there on their own.

export function quietLinks(): void {
  quiet(document);
  // Menus are made when they are opened.
  new MutationObserver((changes) => {
    for (const { addedNodes } of changes) for (const node of addedNodes) if (node instanceof Element) quiet(node);
  }).observe(document.body, { childList: true, subtree: true });
}

function quiet(part: ParentNode): void {
  for (const link of part.querySelectorAll<HTMLAnchorElement>('a[href]')) {
    const { href } = link;
    link.removeAttribute('href');
    Object.assign(link, { role: 'link', tabIndex: 0 });
    link.addEventListener('click', (event) => {
      if (!event.defaultPrevented) location.assign(href);
    });
    link.addEventListener('keydown', (event) => {
      if (event.key === 'Enter' && event.target === link) link.click();
    });
  }
}
