import { createHash } from 'node:crypto';
import { ImapFlow } from 'imapflow';
import select from 'imapflow/lib/commands/select.js';
import { expect, test } from 'vitest';
import * as library from './imap-library.ts';

/** Functions that are called or overridden here, and library functions that call them. */
const MEMBERS =
  `authenticate beginSession exec handleResponse reader run send setAuthenticationState settleRequest
  takeCurrentRequest throttleWait trySend write`.split(/\s+/);

/**
 * Fails if an update has changed the library internals used in this folder. Review the change, run the tests of
 * `main/mail`, and update the digest.
 */
test('the internals of the IMAP library are those that this program was written for', () => {
  const { Connection, ...functions } = library;
  const members = MEMBERS.map((name) => [name, Reflect.get(ImapFlow.prototype, name)]);
  const digests = [...members, ...Object.entries({ ...functions, select })].map(([name, code]) => [
    name,
    createHash('sha256').update(String(code)).digest('hex').slice(0, 8),
  ]);
  expect(Object.fromEntries(digests)).toMatchInlineSnapshot(`
    {
      "authenticate": "ee56f0a7",
      "beginSession": "9bebbcb1",
      "decodePath": "322aab4c",
      "encodePath": "b5073363",
      "enhanceCommandError": "fc9b6c6c",
      "exec": "8b318330",
      "formatMessageResponse": "e51d4599",
      "getStringList": "2efa3fde",
      "handleResponse": "b2a33006",
      "hasCapability": "b017106f",
      "mergeFetchRows": "6ebbb6e7",
      "packMessageRange": "a84109c1",
      "parseBodystructure": "e1c3e438",
      "parseStatusList": "e7c416ad",
      "reader": "26e9f8de",
      "run": "2a9969d8",
      "searchCompiler": "dc71aad8",
      "select": "37230bf9",
      "send": "0b811974",
      "setAuthenticationState": "dac8562c",
      "settleRequest": "acb70c3a",
      "specialUse": "6c8d140c",
      "takeCurrentRequest": "711dfddd",
      "throttleWait": "1b3f0439",
      "trySend": "300fed10",
      "write": "93f8f0a4",
    }
  `);
});
