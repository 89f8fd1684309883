import type { JsonRecord } from '../../../shared/records.ts';
import { exactBase64 } from '../../kit/sealing/exact-base64.ts';
import { SEAL_BYTES, sealTag } from '../../kit/sealing/sealed-bytes.ts';
import { createUserSeal, type SealOwner } from './user-seal.ts';

const NONCE_BYTES = 12;
const TAG_BYTES = SEAL_BYTES - NONCE_BYTES;

/** A document that all clients of a user share on the service and replace as a whole. */
export type DocumentKind = {
  purpose: string;
  maxBytes: number;
  tooLarge(): Error;
  unreadable(cause?: unknown): Error;
};

/** Binds the document to its revision, so that the service can't return an older one as current. */
export async function sealDocument(
  { purpose, maxBytes, tooLarge }: DocumentKind,
  owner: SealOwner,
  revision: number,
  document: unknown,
): Promise<string> {
  const sealed = await createUserSeal(purpose, owner).sealJson(document, revision);
  if (sealed.length > maxBytes) throw tooLarge();
  // These documents have the tag at the end.
  const parts = [sealed.subarray(0, NONCE_BYTES), sealed.subarray(SEAL_BYTES), sealTag(sealed)];
  return Buffer.concat(parts).toString('base64');
}

export async function openDocument(
  { purpose, maxBytes, unreadable }: DocumentKind,
  owner: SealOwner,
  { revision, payload }: JsonRecord,
): Promise<unknown> {
  if (revision === 0 && payload === null) return undefined;
  const sealed = exactBase64(payload, SEAL_BYTES + 1, maxBytes);
  if (!Number.isSafeInteger(revision) || Number(revision) < 1 || !sealed) throw unreadable();
  const content = sealed.subarray(NONCE_BYTES, -TAG_BYTES);
  const parts = [sealed.subarray(0, NONCE_BYTES), sealed.subarray(-TAG_BYTES), content];
  try {
    return await createUserSeal(purpose, owner).openJson(Buffer.concat(parts), Number(revision));
  } catch (cause) {
    throw unreadable(cause);
  }
}
