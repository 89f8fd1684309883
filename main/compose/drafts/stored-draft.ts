import { hash, randomBytes, randomUUID } from 'node:crypto';
import { COMPOSE_TEXT_MAX, normalizeComposeDocument } from '../../../shared/compose/compose-document.ts';
import { composeDocumentText } from '../../../shared/compose/compose-text.ts';
import {
  type DraftAttachmentRef,
  type DraftContent,
  MAX_REFERENCES,
  type PublicDraft,
} from '../../../shared/compose/draft.ts';
import { normalizeMessageSignature } from '../../../shared/compose/signature.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { inputText } from '../../kit/input-text.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { storedAttachments } from './attachment-rules.ts';
import { readDraftSignature, type StoredSignature } from './draft-signature.ts';

const KEY_BYTES = 32;

/** A draft as the profile keeps it. */
export type StoredDraft = Omit<DraftContent, 'mailSignature'> & {
  id: string;
  accountId: string;
  /** ISO 8601. */
  updatedAt: string;
  attachments: DraftAttachmentRef[];
  mailSignature?: StoredSignature;
  /** It was restored on this computer and never moves to the sync service. */
  keepLocal?: true;
  /** The draft on the sync service that was written on here, because the service could not be reached. */
  continues?: { id: string; revision: number };
  /** The mailbox that the service keeps these for. */
  connectionId?: string;
  /** What this computer has written to the sync service in its place, perhaps without effect. */
  copies?: string[];
  /** `updatedAt` as it was at the last of these. */
  copiedAt?: string;
  /** Set while the draft is being sent. Found after a start, it tells that nobody knows how the sending ended. */
  sendingSince?: string;
};

/** What the sync service may still have of a draft that was sent or deleted here. */
export type LeftCopy = Pick<StoredDraft, 'id' | 'accountId' | 'continues' | 'connectionId' | 'copies'> & {
  /** When it was sent: who has got which letter. */
  sent?: { to: readonly string[]; letter: string };
};

export const MOVED = 'Черновик перенесён в Velmora Sync. Откройте его из обновлённого списка.';

/** Whether only the sync service has the draft now. A composer may still be open on it. */
export function hasMoved({ drafts = [], draftRecovery = [] }: ProfileDocument, draftId: string): boolean {
  const isHere = drafts.some(({ id, continues }) => id === draftId && continues);
  return !isHere && draftRecovery.some(({ id }) => id === draftId);
}

/** Takes out a draft that is sent or deleted. */
export function dropDraft(profile: ProfileDocument, draftId: string, sentTo?: readonly string[]): void {
  const draft = profile.drafts?.find(({ id }) => id === draftId);
  if (draft) noteLeftCopy(profile, draft, sentTo);
  profile.drafts = profile.drafts?.filter((other) => other !== draft) ?? [];
}

/** The addresses as they were typed, in all three fields. */
export function typedRecipients({ to, cc, bcc }: Pick<StoredDraft, 'to' | 'cc' | 'bcc'>): string[] {
  const addresses = `${to},${cc},${bcc}`.split(/[,;]/).map((address) => address.trim());
  return addresses.filter((address) => address !== '');
}

/** The same for letters that say the same and bring the same files. */
export function letterMark({
  subject,
  text,
  attachments,
}: Pick<StoredDraft, 'subject' | 'text' | 'attachments'>): string {
  const files = attachments.map(({ filename, size }) => [filename, size]);
  return hash('sha256', JSON.stringify([subject, text, files]));
}

/** The letter goes another way than what the service has of it. */
export function noteLeftCopy(profile: ProfileDocument, draft: StoredDraft, sentTo?: readonly string[]): void {
  const { id, accountId, keepLocal, continues, connectionId, copies } = draft;
  // What was restored here, or written on elsewhere meanwhile, has a letter of its own on the service.
  if (keepLocal || !(copies || continues?.revision)) return;
  const copy: LeftCopy = {
    id,
    accountId,
    ...(continues && { continues }),
    ...(connectionId !== undefined && { connectionId }),
    ...(copies && { copies }),
    ...(sentTo && { sent: { to: sentTo, letter: letterMark(draft) } }),
  };
  profile.leftCopies = [...(profile.leftCopies ?? []), copy];
}

/** Under its former id the letter may have left, or somebody else may go on with it. */
export function makeOwnLetter(profile: ProfileDocument, draft: StoredDraft): void {
  noteLeftCopy(profile, draft);
  for (const key of ['continues', 'connectionId', 'copies', 'copiedAt', 'sendingSince'] as const) {
    delete draft[key];
  }
  draft.id = randomUUID();
}

/** What the user wrote, checked. Recipients stay as typed until the message is sent. */
export function draftContent(input: JsonRecord): DraftContent {
  const bodyDocument = normalizeComposeDocument(input.bodyDocument);
  const mailSignature = normalizeMessageSignature(input.mailSignature);
  const content = {
    to: inputText(input.to, 'Кому', 10_000),
    cc: inputText(input.cc || '', 'Копия', 10_000),
    bcc: inputText(input.bcc || '', 'Скрытая копия', 10_000),
    subject: inputText(input.subject, 'Тема', 2_000),
    text: bodyDocument ? composeDocumentText(bodyDocument) : inputText(input.text, 'Текст', COMPOSE_TEXT_MAX),
  };
  const { references } = input;
  if (references !== undefined && (!Array.isArray(references) || references.length > MAX_REFERENCES)) {
    throw new UserError('Некорректная цепочка заголовков письма.');
  }
  return {
    ...content,
    ...(bodyDocument && { bodyDocument }),
    ...(mailSignature && { mailSignature }),
    ...(input.inReplyTo ? { inReplyTo: readMessageId(input.inReplyTo) } : {}),
    ...(references && { references: references.map(readMessageId) }),
  };
}

function readMessageId(value: unknown): string {
  const id = inputText(value, 'идентификатор письма');
  if (/[\r\n]/.test(id)) throw new UserError('Некорректный идентификатор письма.');
  return id;
}

/** The draft without what only this computer notes about it. */
export function letterOf(draft: StoredDraft) {
  const { keepLocal, continues, connectionId, copies, copiedAt, sendingSince, ...letter } = draft;
  return letter;
}

export function publicDraft(draft: StoredDraft, profile: ProfileDocument): PublicDraft {
  const { attachments, mailSignature, ...content } = letterOf(draft);
  const signature = readDraftSignature(profile, mailSignature);
  return {
    ...content,
    ...(signature && { mailSignature: signature }),
    ...(draft.continues && !draft.keepLocal && { isOnItsWay: true as const }),
    attachments: storedAttachments(draft),
  };
}

/** The local drafts as the page sees them. */
export function publicDrafts(profile: ProfileDocument): PublicDraft[] {
  return (profile.drafts ?? []).map((draft) => publicDraft(draft, profile));
}

/** A draft that waits for its time belongs to the schedule until the user takes it back. */
export function scheduledDraft({ scheduledMail = [] }: ProfileDocument, draftId: string): boolean {
  return scheduledMail.some((item) => item.draftId === draftId);
}

export function assertNotScheduled(profile: ProfileDocument, draftId: string): void {
  if (scheduledDraft(profile, draftId)) {
    throw new UserError('Сначала верните письмо в черновики из запланированных.');
  }
}

/** The page asks before it sends such a letter again. */
export const UNCONFIRMED_CODE = 'mail_delivery_unconfirmed';

/**
 * Nobody knows how the last sending of the draft has ended. The Sent folder proves nothing: where this program files the
 * copy itself, one that was killed after the letter had left never came to it.
 */
export function unconfirmedSending(): UserError {
  const message =
    'Прошлая отправка не подтверждена. Письмо могло уйти, даже если его нет в папке «Отправленные». ' +
    'Уточните у получателя, прежде чем отправлять его снова.';
  return new UserError(message, { code: UNCONFIRMED_CODE });
}

/** The key of the draft attachments, made when the first one is stored. The caller clears it after use. */
export function attachmentKey(profile: ProfileDocument, create: boolean): Buffer {
  if (create) profile.draftAttachmentKey ??= randomBytes(KEY_BYTES).toString('base64');
  const key = Buffer.from(String(profile.draftAttachmentKey ?? ''), 'base64');
  if (key.length !== KEY_BYTES) throw new UserError('Не удалось открыть ключ вложений черновиков.');
  return key;
}
