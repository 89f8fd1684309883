import { COMPOSE_TEXT_MAX, normalizeComposeDocument } from '../../../shared/compose/compose-document.ts';
import { composeDocumentText } from '../../../shared/compose/compose-text.ts';
import {
  type Departure,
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
import { storedAttachments } from './draft-attachments.ts';
import { readDraftSignature, type StoredSignature } from './draft-signature.ts';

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
  /** What the sync service has, or may have, of the letter. */
  there?: Place;
  /** The letter may have left. Before it is sent again, the user is asked. */
  sending?: Sending;
};

/** How the last sending of a letter stands, as far as this computer can tell. */
export type Sending =
  /** It was handed to a mail server from here. Found after a start, it tells that nobody knows how that ended. */
  | { is: 'handed over' }
  /** The sync service was to send the text that was saved at this time, and can still tell what has come of it. */
  | { is: 'asked'; savedAt: string }
  /** This text is a letter of its own: the one that it was written on has left without it, or may have. */
  | { is: 'apart'; departed?: Departure };

type Spot = { id: string /** Of the mailbox that the service keeps it for. */; connectionId: string };
/** A letter that the sync service has, or may have. */
export type KnownPlace = Spot & {
  is: 'known';
  /** The one that the text here was written on; 0 when none was ever seen there. */
  revision: number;
  /**
   * The writing under this revision, as far as it is known. Once the service was restored from a backup, revisions begin anew
   * and name other texts.
   */
  seen?: string;
  /** What was written there from here, perhaps without effect. */
  writings: string[];
  /** The `updatedAt` that the draft has while nothing was typed here since it came from there. */
  unchangedSince?: string;
};
/** Where the sync service has a letter that is also here, or will have it: then nothing of its text has been there. */
export type Place = KnownPlace | (Spot & { is: 'planned' });

/** The place of a record that was seen there. */
export function placeOf(record: Spot & { revision: number; writing?: string | undefined }): KnownPlace {
  const { id, connectionId, revision, writing } = record;
  return { is: 'known', id, connectionId, revision, ...(writing && { seen: writing }), writings: [] };
}

export const knownPlace = (there: Place | undefined): KnownPlace | undefined =>
  there?.is === 'known' ? there : undefined;

/** Nothing was typed here since the text came from the service. */
export const isUntouched = ({ there, updatedAt }: StoredDraft): boolean =>
  knownPlace(there)?.unchangedSince === updatedAt;

/** These files are nowhere any more: only the user can attach them again. */
export function noteLostFiles(draft: Pick<StoredDraft, 'attachments'>, lost: readonly string[]): void {
  draft.attachments = storedAttachments(draft).map((file) =>
    lost.includes(file.id) ? { ...file, isLost: true } : file,
  );
}

/** The addresses as they were typed, in all three fields. */
export function typedRecipients({ to, cc, bcc }: Pick<StoredDraft, 'to' | 'cc' | 'bcc'>): string[] {
  const addresses = `${to},${cc},${bcc}`.split(/[,;]/).map((address) => address.trim());
  return addresses.filter((address) => address !== '');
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
  const { keepLocal, there, sending, ...letter } = draft;
  return letter;
}

export function publicDraft(draft: StoredDraft, profile: ProfileDocument): PublicDraft {
  const { attachments, mailSignature, ...content } = letterOf(draft);
  const { sending } = draft;
  return {
    ...content,
    ...readDraftSignature(profile, mailSignature),
    ...(draft.there && { isOnItsWay: true as const }),
    ...(sending?.is === 'apart' && sending.departed && { departed: sending.departed }),
    attachments: storedAttachments(draft),
  };
}

/** The local drafts as the page sees them. */
export function publicDrafts(profile: ProfileDocument): PublicDraft[] {
  return (profile.drafts ?? []).map((draft) => publicDraft(draft, profile));
}

/** The page asks before it sends such a letter again. */
export const UNCONFIRMED_CODE = 'mail_delivery_unconfirmed';

/**
 * Nobody knows how the last sending of the draft has ended, or this one, which `cause` tells of. The Sent folder proves nothing: where this program files the
 * copy itself, one that was killed after the letter had left never came to it.
 */
export function unconfirmedSending(cause?: Error): UserError {
  const message =
    'Прошлая отправка не подтверждена. Письмо могло уйти, даже если его нет в папке «Отправленные». ' +
    'Уточните у получателя, прежде чем отправлять его снова.';
  return new UserError(cause?.message ?? message, { code: UNCONFIRMED_CODE, cause });
}
