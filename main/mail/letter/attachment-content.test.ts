/*
 * Five bytes in two chunks are kept at a limit of 5, but at 4 the second chunk also discards the
 * first.
 */
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { collectArchiveAttachment } from './attachment-content.ts';

test('a part beyond the limit is measured but not kept', async () => {
  const part = () => Readable.from([Buffer.from('123'), Buffer.from('45')]);
  expect(await collectArchiveAttachment(part(), 5)).toEqual({ size: 5, content: Buffer.from('12345') });
  expect(await collectArchiveAttachment(part(), 4)).toEqual({ size: 5 });
});
