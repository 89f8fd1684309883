import { isSealedText } from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import { emptyRecord, storeRevision } from './revisioned-record.ts';
import { perUser } from './users.ts';

const MAX_DOCUMENT_BYTES = 1_048_576;

/** The person's encrypted settings and address book as stored. */
export const workspaceDocument = perUser(() => emptyRecord<string>());

export const workspaceDocumentChapter: Chapter = {
  signedIn: {
    'GET /v1/workspace': ({ user }) => workspaceDocument(user),
    'PUT /v1/workspace': ({ user, body }) =>
      storeRevision(workspaceDocument(user), body, isSealedText(MAX_DOCUMENT_BYTES)),
  },
};
