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
import { inputText } from '../../kit/input/input-text.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { storedAttachments } from './draft-attachments.ts';
import { readDraftSignature, type StoredSignature } from './draft-signature.ts';

export type StoredDraft = Omit<DraftContent, 'mailSignature'> & {
  id: string;
  accountId: string;
  /** In ISO 8601. Identifies the saved text. */
  updatedAt: string;
  attachments: DraftAttachmentRef[];
  mailSignature?: StoredSignature;
  /** Set on a restored recovery copy, which never moves to the sync service. */
  keepLocal?: true;
  /** Where the sync service has the letter or will have it. Undefined for a letter of this computer alone. */
  there?: ServicePlace;
  /** Set if the letter may have been sent. The user is asked before it is sent again. */
  sending?: Sending;
};

/** The result of the last sending, as far as this computer knows. */
type Sending =
  /** This computer has given it to a mail server. If this is found after a start, the result is unknown. */
  | { is: 'handed over' }
  /** The sync service was to send exactly this text, and can still tell the result. */
  | { is: 'asked' }
  /** The text was separated from a letter that has been sent, or may have been. */
  | { is: 'apart' };

/** A letter's place on the sync service. */
export type ServicePlace = {
  id: string;
  /** The connection of the mailbox that the letter belongs to there. */
  connectionId: string;
  /**
   * The revision that the text here is based on; 0 if none was ever seen. Undefined as long as nothing of the letter
   * has been there.
   */
  revision?: number;
  /** The saves of the letter there that this computer has seen or made. Any other one is by another device. */
  writings?: string[];
  /** Equals `updatedAt` as long as the text is as it came from the service. */
  unchangedSince?: string;
};

/** Returns the place of a record that this computer has seen. */
export function placeOf(record: ServicePlace & { writing?: string | undefined }): ServicePlace {
  const { id, connectionId, revision = 0, writing } = record;
  return { id, connectionId, revision, writings: writing ? [writing] : [] };
}

/** Returns whether the text has not changed since it came from the service. */
export const isUntouched = ({ there, updatedAt }: StoredDraft): boolean =>
  there?.unchangedSince === updatedAt;

/** Marks files that no longer exist anywhere, so that the user can attach them again. */
export function noteLostFiles(draft: Pick<StoredDraft, 'attachments'>, lost: readonly string[]): void {
  draft.attachments = storedAttachments(draft).map((file) =>
    lost.includes(file.id) ? { ...file, isLost: true } : file,
  );
}

/** Returns the addresses of all three fields as typed. */
export function typedRecipients({ to, cc, bcc }: Pick<StoredDraft, 'to' | 'cc' | 'bcc'>): string[] {
  const addresses = `${to},${cc},${bcc}`.split(/[,;]/).map((address) => address.trim());
  return addresses.filter((address) => address !== '');
}

/** Returns the checked content of a draft. Recipients are checked only when the letter is sent. */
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

/** Returns the draft without the members that concern only this computer. */
export function letterOf(draft: StoredDraft) {
  const { keepLocal, there, sending, ...letter } = draft;
  return letter;
}

export function publicDraft(draft: StoredDraft, profile: ProfileDocument): PublicDraft {
  const { attachments, mailSignature, ...content } = letterOf(draft);
  return {
    ...content,
    ...readDraftSignature(profile, mailSignature),
    ...(draft.there && { isOnItsWay: true as const }),
    attachments: storedAttachments(draft),
  };
}

export function publicDrafts(profile: ProfileDocument): PublicDraft[] {
  return (profile.drafts ?? []).map((draft) => publicDraft(draft, profile));
}

/** With this code the page asks the user before it sends the letter again. */
export const UNCONFIRMED_CODE = 'mail_delivery_unconfirmed';

/**
 * The error for a letter whose last sending, or this one because of `cause`, has an unknown result. The Sent folder
 * can't tell: the program may have been killed between sending the letter and filing the copy.
 */
export function unconfirmedSending(cause?: Error): UserError {
  const message =
    'Прошлая отправка не подтверждена. Письмо могло уйти, даже если его нет в папке «Отправленные». ' +
    'Уточните у получателя, прежде чем отправлять его снова.';
  return new UserError(cause?.message ?? message, { code: UNCONFIRMED_CODE, cause });
}
