/*
 * Carries out what the page asks for: reading letters and threads, and changing, moving or
 * dismissing. For a read, the queue first says where the letter lies on the server, the mail is
 * read there, and the result goes back under the reference that the page knows. Changes take the
 * page's own reference and go to `changes`, which queues them. Opening an unread letter does both:
 * it reads first and then submits the flag.
 */
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';
import { validPath } from '../../shared/mail/folder.ts';
import { type MessageRef, type MessageSummary, messagePlace } from '../../shared/mail/message.ts';
import { UserError } from '../../shared/user-error.ts';
import { findAccount } from '../accounts/stored-account.ts';
import type { MailArchiveView } from '../archive/view/mail-archive-view.ts';
import type { MailMutationQueue } from '../changes/mail-mutation-queue.ts';
import type { BatchInput } from '../mail/access/mail-access.ts';
import { isCurrentMethodRef } from '../mail/access/method-reference.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { ChangeSubmission } from './change-submission.ts';
import { applyMailActions } from './mail-actions.ts';
import { isVersionedRef } from './message-reference.ts';
import type { RecentImages } from './recent-images.ts';

type Dependencies = ProfileStore & {
  /** Uses the local archive if possible. */
  mail: Pick<MailArchiveView, 'readMessage' | 'listThread'>;
  queue: MailMutationQueue;
  changes: ChangeSubmission;
  recentImageMessages: Pick<RecentImages, 'record'>;
  /** Saves opened messages for offline reading. */
  offlineMail: { save(message: FormattedMessage): Promise<void> };
};

/** Reads and changes messages. A change is stored before the call returns. */
export function createMessageOperations(dependencies: Dependencies) {
  const { load, mutate, mail, queue, changes, recentImageMessages, offlineMail } = dependencies;

  /** Returns the account and the message's place on the server, which differs while changes are queued. */
  async function locate(ref: MessageRef) {
    const profile = await load();
    const account = findAccount(profile, ref.accountId);
    // For example, a letter moved to the archive on the page is still read from the inbox until
    // the server has made the move.
    return { account, place: queue.placeOnServer(profile, account, ref) };
  }

  /** Marks the message as read and returns it under the reference that the page uses. */
  async function markRead(
    account: MailAccount,
    input: MessageRef & { listedRead?: boolean },
    message: FormattedMessage,
  ): Promise<FormattedMessage> {
    // What the list showed takes precedence over the flag of the letter just read. With
    // `listedRead: false`, a change is submitted even if that letter says it is read.
    const wasRead = typeof input.listedRead === 'boolean' ? input.listedRead : message.read;
    if (wasRead) return { ...shownAs(input, message), read: true };
    // The summary gives the state before the change. It is also the answer if the change can't be
    // queued, so the page doesn't show a flag that was not stored.
    const summary = { ...message, read: false };
    try {
      // This is the place that the page uses, not the one on the server that `locate` returned for
      // reading.
      const ref = { accountId: account.id, ...messagePlace(input) };
      // If the folder can't store flags, the message is still shown, without an error.
      await changes.submitMessageFlags(account, { ...ref, read: true, summary }, true);
      return { ...shownAs(input, message), read: true };
    } catch {
      // If the change can't be queued, for example on a full disk, the message can still be read.
      return shownAs(input, summary);
    }
  }

  return {
    async readMessage(input) {
      const { account, place } = await locate(input);
      // Reading must not set the flag by itself, because `markRead` submits it through the queue.
      const read = await mail.readMessage(account, { ...place, markRead: false });
      // A reference that doesn't fit the account's current method is only read: no flag is
      // submitted, and the letter keeps the reference it was read under.
      const isCurrent = isCurrentMethodRef(account, input);
      const message = isCurrent ? await markRead(account, input, read) : read;
      // Comes after `markRead`, so the images are recorded under the page's reference, the one it
      // will name when it asks for them.
      await rememberRead(message);
      return message;
    },

    async listThread(input) {
      const { account, place } = await locate(input);
      const thread = await mail.listThread(account, place);
      const messages = thread.messages.map((message) => {
        // Only the requested letter gets the page's reference back. The others in the thread keep
        // the place where they were found.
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
      // A destination takes precedence over the action: 'archive' with a destination becomes a
      // plain move to that folder.
      const action = destination === undefined ? input.action : 'move';
      if (!isMove(action)) throw new UserError('Укажите целевую папку.');
      // The UID is taken out of the place because a batch has a list of UIDs, here with one entry.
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
    // The account may have been removed while the letter was being read. Then neither its images
    // nor a copy are kept.
    if (!profile.accounts.some(({ id }) => id === message.accountId)) return;
    recentImageMessages.record(message);
    // Not awaited: all copies are in one file, and the letter should show at once.
    if (profile.offlineReading === true) offlineMail.save(message).catch(() => {});
  }
}

function shownAs<Message extends MessageSummary>(
  { folder, uid, uidValidity }: MessageRef,
  message: Message,
): Message {
  // Without a UIDVALIDITY in the reference, the message keeps its own instead of getting
  // `undefined`.
  return { ...message, folder, uid, ...(uidValidity !== undefined && { uidValidity }) };
}

function isMove(action: unknown): action is 'move' | 'archive' | 'trash' | 'spam' {
  return ['move', 'archive', 'trash', 'spam'].includes(String(action));
}
