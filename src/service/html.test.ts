import { expect, test } from 'vitest';
import { html } from './html.ts';

test('a name from right to left stays whole where it is read, and as it is where it is sent', () => {
  const name = 'לוח 12 (חדש)';
  const whole = `\u2068${name}\u2069`;
  const { text } =
    html`<p title="Of ${name} & ${name}">By ${name}<input name="to" value="${name}" />${html`<b>${[name]}</b>`}</p>`;
  expect(text).toBe(
    `<p title="Of ${whole} & ${whole}">By ${whole}<input name="to" value="${name}" /><b>${whole}</b></p>`,
  );
  expect(html`<p class="a">${'"<Noor>"'}</p>`.text).toBe('<p class="a">&quot;&lt;Noor&gt;&quot;</p>');
});
