import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { type DocumentKind, openDocument, sealDocument } from '../sealing/sealed-document.ts';
import type { SealOwner } from '../sealing/user-seal.ts';
import { unreadableSettings } from '../settings/settings-conflict.ts';

/** The shared settings and the address book, with members that only other clients know. */
export type SharedDocument = JsonRecord;

const SETTINGS: DocumentKind = {
  purpose: 'velmora-mail:workspace:v1',
  maxBytes: 1_048_576,
  tooLarge: () =>
    new UserError('Настройки Velmora Mail превышают допустимый размер.', { code: 'WORKSPACE_LIMIT' }),
  unreadable: unreadableSettings,
};

export const sealSharedDocument = (document: SharedDocument, owner: SealOwner, revision: number) =>
  sealDocument(SETTINGS, owner, revision, document);

export async function openSharedDocument(reply: unknown, owner: SealOwner): Promise<SharedDocument> {
  const document = (await openDocument(SETTINGS, owner, isRecord(reply) ? reply : {})) ?? {};
  if (!isRecord(document)) throw unreadableSettings();
  return document;
}
