import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { ComposeBlock, ComposeDocument } from '../../shared/compose/compose-document.ts';
import { composeBlockToText } from '../../shared/compose/compose-text.ts';
import type {
  DraftAttachmentRef,
  DraftContent,
  DraftInput,
  PublicDraft,
} from '../../shared/compose/draft.ts';
import type { MessageSignature } from '../../shared/compose/signature.ts';
import { isRecord } from '../../shared/records.ts';
import type { ComposeAction } from '../workspace/dialog-requests.ts';
import { replyContent } from './reply-content.ts';

/** The letter being written. An edit makes a new record, so a draft identical to the saved record has no edits. */
export type ComposeDraftState = Omit<DraftContent, 'mailSignature'> & {
  accountId: string;
  attachments: DraftAttachmentRef[];
  mailSignature?: MessageSignature | undefined;
};

/** The reason why a draft shared by several devices can't be edited now. */
export type ComposeSharedState = 'conflict' | 'scheduled' | 'sending' | 'deliveryUnknown';

const EMPTY_CONTENT: DraftContent = { to: '', cc: '', bcc: '', subject: '', text: '' };

export function createComposeDraft(
  accounts: readonly PublicMailAccount[],
  initialAccountId: string | undefined,
  draft?: PublicDraft,
  action?: ComposeAction,
): ComposeDraftState {
  const accountId =
    draft?.accountId ?? action?.message.accountId ?? initialAccountId ?? accounts[0]?.id ?? '';
  if (draft) return continuedDraft(draft, accountId);
  const content = action ? replyContent(action, accounts) : EMPTY_CONTENT;
  return { accountId, ...EMPTY_CONTENT, ...content, attachments: [] };
}

function continuedDraft(draft: PublicDraft, accountId: string): ComposeDraftState {
  const { to, cc, bcc, subject, text, bodyDocument, mailSignature, inReplyTo, references } = draft;
  return {
    accountId,
    to,
    cc: cc || '',
    bcc: bcc || '',
    subject,
    text: bodyDocument ? composeDocumentPlainText(bodyDocument) : text,
    ...(bodyDocument && { bodyDocument }),
    ...(mailSignature && { mailSignature }),
    ...(inReplyTo && { inReplyTo }),
    ...(references && { references }),
    attachments: draft.attachments ?? [],
  };
}

const blockTexts = new WeakMap<ComposeBlock, string>();

/** Returns the document's plain text. This runs at every key press, so only the changed block is converted again. */
export function composeDocumentPlainText({ blocks }: ComposeDocument): string {
  let text = '';
  for (const [index, block] of blocks.entries()) {
    let written = blockTexts.get(block);
    if (written === undefined) {
      written = composeBlockToText(block);
      blockTexts.set(block, written);
    }
    // Unlike `join`, `+=` copies no text until it is read.
    text += index === 0 ? written : `\n\n${written}`;
  }
  return text;
}

/** Returns the fields of the letter that saving and sending need. */
export function composeDraftPayload(draft: ComposeDraftState) {
  const { attachments, text, bodyDocument, mailSignature, ...fields } = draft;
  return {
    ...fields,
    ...(mailSignature && { mailSignature }),
    ...(bodyDocument ? { bodyDocument } : { text }),
    attachmentIds: attachments.map(({ id }) => id),
  } satisfies DraftInput;
}

/** Returns whether the draft holds anything worth keeping. */
export function draftHasContent(draft: ComposeDraftState): boolean {
  const { to, cc, bcc, subject, text, bodyDocument, attachments } = draft;
  return (
    [to, cc, bcc, subject].some((field) => field !== '') ||
    text.trim() !== '' ||
    (bodyDocument?.blocks.length ?? 0) > 0 ||
    attachments.length > 0
  );
}

export function sharedDraftStatus(draft: PublicDraft): ComposeSharedState | undefined {
  if (draft.sharedScheduled) return 'scheduled';
  if (draft.sharedSending) return 'sending';
  return draft.deliveryUnknown ? 'deliveryUnknown' : undefined;
}

const ERROR_STATES: Record<string, ComposeSharedState> = {
  draft_conflict: 'conflict',
  draft_sending: 'sending',
  draft_delivery_unknown: 'deliveryUnknown',
};

/** Returns the state of the shared draft that an error reports; undefined for most errors. */
export function sharedDraftErrorStatus(failure: unknown): ComposeSharedState | undefined {
  const code =
    isRecord(failure) || failure instanceof Error ? (failure as { code?: unknown }).code : undefined;
  return typeof code === 'string' && Object.hasOwn(ERROR_STATES, code) ? ERROR_STATES[code] : undefined;
}
