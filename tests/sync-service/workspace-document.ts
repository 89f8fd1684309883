import type { Chapter } from './chapter.ts';
import { isBase64, isRevision, Refusal, readForm } from './forms.ts';
import { perUser } from './users.ts';

const MAX_DOCUMENT_BYTES = 1_048_576;
/** A nonce and a tag around at least one byte. */
const MIN_DOCUMENT_BYTES = 29;

/** The sealed settings and address book of a person as they are stored. */
export const workspaceDocument = perUser(() => ({ revision: 0, payload: null as string | null }));

export const workspaceDocumentChapter: Chapter = {
  signedIn: {
    'GET /v1/workspace': ({ user }) => workspaceDocument(user),
    'PUT /v1/workspace'({ user, body }) {
      const isPayload = isBase64(MIN_DOCUMENT_BYTES, MAX_DOCUMENT_BYTES);
      const { baseRevision, payload } = readForm(body, { baseRevision: isRevision, payload: isPayload });
      const document = workspaceDocument(user);
      if (document.revision !== baseRevision) throw new Refusal(409, 'revision_conflict');
      document.payload = payload;
      document.revision += 1;
      return { revision: document.revision };
    },
  },
};
