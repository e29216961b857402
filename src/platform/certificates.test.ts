/*
 * Checks which explanation a failed connection gets, if any, under the error names of Node.js and
 * of the browser.
 */
import { expect, test } from 'vitest';
import { certificateFault } from './certificates.ts';

// The first four names contain CERT too, so they also pin the order of the patterns: the general
// one has to come last.
test.each([
  ['CERT_HAS_EXPIRED', 'has expired'],
  ['net::ERR_CERT_DATE_INVALID', 'has expired'],
  ['ERR_TLS_CERT_ALTNAME_INVALID', 'another address'],
  ['net::ERR_CERT_COMMON_NAME_INVALID', 'another address'],
  ['DEPTH_ZERO_SELF_SIGNED_CERT', 'nobody whom'],
  ['net::ERR_CERT_AUTHORITY_INVALID', 'nobody whom'],
  ['UNABLE_TO_VERIFY_LEAF_SIGNATURE', 'nobody whom'],
  ['ECONNREFUSED', undefined],
  ['net::ERR_NAME_NOT_RESOLVED', undefined],
])('%s is told as such', (reason, words) => {
  const told = certificateFault(reason, 'https://boards.example.com/a');
  if (words) expect(told).toContain(words);
  else expect(told).toBeUndefined();
});
