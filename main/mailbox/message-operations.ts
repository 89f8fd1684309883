import type { MailAccount } from '../../shared/accounts/account.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';
import { validPath } from '../../shared/mail/folder.ts';
import { type MessageRef, type MessageSummary, messagePlace } from '../../shared/mail/message.ts';
import { UserError } from '../../shared/user-error.ts';
import { findAccount } from '../accounts/stored-account.ts';
import type { MailArchiveView } from '../archive/view/mail-archive-view.ts';
import type { MailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { queuedSummary } from '../changes/queued-summary.ts';
import type { BatchInput } from '../mail/mail-provider.ts';
import { isCurrentMethodRef } from '../mail/method-reference.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { ChangeSubmission } from './change-submission.ts';
import { applyMailActions } from './mail-actions.ts';
import { isVersionedRef } from './message-reference.ts';
import type { RecentImages } from './recent-images.ts';

type Dependencies = ProfileStore & {
  /** Answers from the local archive where it can. */
  mail: Pick<MailArchiveView, 'readMessage' | 'listThread'>;
  queue: MailMutationQueue;
  changes: ChangeSubmission;
  recentImageMessages: Pick<RecentImages, 'record'>;
  /** Keeps messages that were opened for reading without a connection. */
  offlineMail: { save(message: FormattedMessage): Promise<void> };
};

/** What the user does with messages. Changes are written down before they are answered. */
export function createMessageOperations(dependencies: Dependencies) {
  const { load, mutate, mail, queue, changes, recentImageMessages, offlineMail } = dependencies;

  /** The account and the place of a message on the server, which a queued change may have renamed or not reached. */
  async function locate(ref: MessageRef) {
    const profile = await load();
    const account = findAccount(profile, ref.accountId);
    return { account, place: queue.placeOnServer(profile, account, ref) };
  }

  /** The message as it is shown from now on, under the reference that the page knows. */
  async function markRead(
    account: MailAccount,
    input: MessageRef & { listedRead?: boolean },
    message: FormattedMessage,
  ): Promise<FormattedMessage> {
    const wasRead = typeof input.listedRead === 'boolean' ? input.listedRead : message.read;
    if (wasRead) return { ...shownAs(input, message), read: true };
    const summary = { ...message, read: false };
    try {
      const ref = { accountId: account.id, ...messagePlace(input) };
      // In a folder that takes no marks, reading goes on without them.
      await changes.submitMessageFlags(account, { ...ref, read: true, summary }, true);
      return { ...shownAs(input, message), read: true };
    } catch {
      // A full disk or a crowded queue is no reason to keep a message from being read.
      return shownAs(input, summary);
    }
  }

  return {
    async readMessage(input) {
      const { account, place } = await locate(input);
      const letter = queuedSummary(input.summary);
      const read = await mail.readMessage(account, { ...place, markRead: false }, letter);
      const isCurrent = isCurrentMethodRef(account, input);
      const message = isCurrent ? await markRead(account, input, read) : read;
      await rememberRead(message);
      return message;
    },

    async listThread(input) {
      const { account, place } = await locate(input);
      const thread = await mail.listThread(account, place);
      const messages = thread.messages.map((message) => {
        if (message.folder !== place.folder || message.uid !== place.uid) return message;
        return shownAs(input, message);
      });
      return { ...thread, messages };
    },

    async updateMessage(input) {
      await changes.submitMessageFlags(findAccount(await load(), input.accountId), input);
    },

    async moveMessage(input) {
      const account = findAccount(await load(), input.accountId);
      const { folder, uid, destination, summary } = input;
      if (!isVersionedRef(input)) throw new UserError('Некорректная ссылка на письмо.');
      const action = destination === undefined ? input.action : 'move';
      if (!isMove(action)) throw new UserError('Укажите целевую папку.');
      const { uid: _uid, ...place } = messagePlace(input);
      const batch: BatchInput = {
        ...place,
        uids: [uid],
        action,
        ...(destination !== undefined && { destination: validPath(destination) }),
      };
      const result = await changes.submitMessageBatch(
        account,
        batch,
        new Map(summary ? [[uid, summary]] : []),
      );
      return { ok: true, destination: result.destination ?? folder };
    },

    async batchMessages(actions) {
      const accountOf = async (id: string) => findAccount(await load(), id);
      return applyMailActions(accountOf, actions, changes.submitMessageBatch);
    },

    async dismissMailMutationError() {
      await mutate((profile) => {
        delete profile.mailMutationFailure;
      });
    },
  } satisfies Partial<OperationTable>;

  async function rememberRead(message: FormattedMessage): Promise<void> {
    const profile = await load();
    if (!profile.accounts.some(({ id }) => id === message.accountId)) return;
    recentImageMessages.record(message);
    // All copies lie in one file: nobody waits for it before the letter shows.
    if (profile.offlineReading === true) offlineMail.save(message).catch(() => {});
  }
}

function shownAs<Message extends MessageSummary>(
  { folder, uid, uidValidity }: MessageRef,
  message: Message,
): Message {
  return { ...message, folder, uid, ...(uidValidity !== undefined && { uidValidity }) };
}

function isMove(action: unknown): action is 'move' | 'archive' | 'trash' | 'spam' {
  return ['move', 'archive', 'trash', 'spam'].includes(String(action));
}
