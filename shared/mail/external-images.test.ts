/*
 * Checks how domains are normalized, which senders a trusted policy lets in, and what happens to a
 * malformed policy.
 */
import { expect, test } from 'vitest';
import {
  allowsExternalMailImage,
  exactDomain,
  normalizeExternalImagePreferences,
} from './external-images.ts';

test.each([
  [' Почта.Example.COM ', 'xn--80a1acny.example.com'],
  ['localhost', undefined],
  ['127.0.0.1', undefined],
  ['0x7f.1', undefined],
  ['example.com.', undefined],
  ['-a.example.com', undefined],
  ['a.example.com/b', undefined],
  ['[::1]', undefined],
])('the domain "%s" is kept as %s', (typed, domain) => {
  expect(exactDomain(typed)).toBe(domain);
});

test('a trusted policy lets in exactly its senders and domains', () => {
  const policy = normalizeExternalImagePreferences(
    {
      mode: 'trusted',
      senders: ['News@Shop.example.com', 'news@shop.example.com'],
      domains: ['example.org'],
    },
    true,
  );
  expect(policy.senders).toEqual(['news@shop.example.com']);
  const allowed = ['NEWS@shop.example.com', 'anyone@example.org'];
  // The text must be a bare address, and a trusted domain doesn't cover its subdomains. With two
  // `@` signs, the last one separates the domain.
  const refused = [
    'other@shop.example.com',
    'a@sub.example.org',
    'Anna <a@example.org>',
    'x@example.org@evil.com',
    '',
  ];
  expect(allowed.filter((sender) => !allowsExternalMailImage(policy, sender))).toEqual([]);
  expect(refused.filter((sender) => allowsExternalMailImage(policy, sender))).toEqual([]);
});

// The 41 domains are all the same, which shows that the limit of 40 applies before repeats are
// removed.
test.each([
  ['without its lists', { mode: 'allow' }],
  ['with a sender that is no address', { mode: 'trusted', senders: ['anna'], domains: [] }],
  ['with 41 domains', { mode: 'trusted', senders: [], domains: Array(41).fill('example.org') }],
])('a policy %s blocks when stored and is refused when set', (_, policy) => {
  expect(normalizeExternalImagePreferences(policy)).toEqual({ mode: 'block', senders: [], domains: [] });
  expect(() => normalizeExternalImagePreferences(policy, true)).toThrow('Укажите режим картинок');
});
