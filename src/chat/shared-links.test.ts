import { expect, test } from 'vitest';
import { sharedLinks } from './shared-links.ts';

test.each([
  ['(see https://a.example/one.) https://a.example/one!', ['https://a.example/one']],
  ['http://a.example and https://me:you@a.example', []],
  ['https://A.example "https://b.example"', ['https://a.example/', 'https://b.example/']],
  [[1, 2, 3, 4, 5].map((n) => `https://a.example/${n}`).join(' '), [1, 2, 3, 4].map((n) => `https://a.example/${n}`)],
])('%j', (text, links) => expect(sharedLinks(text)).toEqual(links));
