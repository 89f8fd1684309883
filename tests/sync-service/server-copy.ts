import { isRecord } from '../../shared/records.ts';
import { isBase64 } from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import { emptyRecord, storeRevision } from './revisioned-record.ts';
import { perUser } from './users.ts';

const MAX_COPY_BYTES = 1_000_000;
const PARTS = {
  salt: isBase64(16),
  iv: isBase64(12),
  tag: isBase64(16),
  ciphertext: isBase64(1, MAX_COPY_BYTES),
};

type SealedCopy = { version: 1 } & Record<keyof typeof PARTS, string>;

export function isSealedCopy(value: unknown): value is SealedCopy {
  const parts = Object.entries(PARTS);
  return (
    isRecord(value) &&
    value.version === 1 &&
    Object.keys(value).length === parts.length + 1 &&
    parts.every(([name, isPart]) => isPart(value[name]))
  );
}

/** The person's encrypted accounts and settings as stored. */
export const serverCopy = perUser(() => emptyRecord<SealedCopy>());

export const serverCopyChapter: Chapter = {
  signedIn: {
    'GET /v1/vault': ({ user }) => serverCopy(user),
    'PUT /v1/vault': ({ user, body }) => storeRevision(serverCopy(user), body, isSealedCopy),
  },
};
