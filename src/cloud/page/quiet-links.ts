// A browser shows the address of each link at the edge of its window. In the application there are no addresses, so the
// links keep theirs to themselves and go there on their own.

export function quietLinks(): void {
  for (const link of document.querySelectorAll<HTMLAnchorElement>('a[href]')) {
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
