import { isRecord } from '../../shared/records.ts';
import type { Chapter } from './chapter.ts';
import { isBase64, isRevision, Refusal, readForm } from './forms.ts';
import { perUser, type User } from './users.ts';

const MAX_COPY_BYTES = 1_000_000;
const PARTS = {
  salt: isBase64(16),
  iv: isBase64(12),
  tag: isBase64(16),
  ciphertext: isBase64(1, MAX_COPY_BYTES),
};

type SealedCopy = { version: 1 } & Record<keyof typeof PARTS, string>;

export function isSealedCopy(value: unknown): value is SealedCopy {
  const names = Object.entries(PARTS);
  return (
    isRecord(value) &&
    value.version === 1 &&
    Object.keys(value).length === names.length + 1 &&
    names.every(([name, isPart]) => isPart(value[name]))
  );
}

/** The sealed accounts and settings of a person as they are stored. */
export const serverCopy = perUser(() => ({ revision: 0, payload: null as SealedCopy | null }));

export function storeCopy(user: User, baseRevision: number, payload: SealedCopy): number {
  const copy = serverCopy(user);
  if (copy.revision !== baseRevision) throw new Refusal(409, 'revision_conflict');
  copy.payload = payload;
  copy.revision += 1;
  return copy.revision;
}

export const serverCopyChapter: Chapter = {
  signedIn: {
    'GET /v1/vault': ({ user }) => serverCopy(user),
    'PUT /v1/vault'({ user, body }) {
      const { baseRevision, payload } = readForm(body, { baseRevision: isRevision, payload: isSealedCopy });
      return { revision: storeCopy(user, baseRevision, payload) };
    },
  },
};
