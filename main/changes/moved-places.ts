import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessagePlace } from '../../shared/mail/message.ts';
import type { MessageJob, MutationResult } from './mail-mutation.ts';
import { isProvisional } from './numbering.ts';
import type { ReadyJob } from './ready-job.ts';
import { isFinal } from './retry.ts';
import { findMessages, type ServerCheck } from './server-check.ts';

/**
 * Adds the new places of moved messages that the server didn't report: some servers can't, and answers get lost. Later
 * changes, reminders and the undoing of the move need them.
 */
export async function withFoundPlaces(
  server: ServerCheck,
  account: MailAccount,
  { job, uids }: ReadyJob<MessageJob>,
  result: MutationResult,
): Promise<MutationResult> {
  const { undo = [], destination, moved, applied = [] } = result;
  const known = new Set([...undo.map(({ sourceUid }) => sourceUid), ...(moved === false ? applied : [])]);
  const lost = job.messages.flatMap(({ target, summary }, index) => {
    const sourceUid = uids[index];
    const isLost = typeof sourceUid === 'number' && !known.has(sourceUid) && target && isProvisional(target);
    return isLost && summary?.messageId
      ? [{ sourceUid, messageId: summary.messageId, folder: destination ?? target.folder }]
      : [];
  });
  const [first] = lost;
  if (!first) return result;
  const places = await findMessages(server, account, first.folder, lost, job.messages.length).catch(
    (error: unknown) => {
      // The next attempt finds no message to move and only searches again.
      if (undo.length === 0 && !isFinal(error)) throw error;
      return new Map<string, MessagePlace>();
    },
  );
  const found = lost.flatMap(({ sourceUid, messageId }) => {
    const { folder, uid, uidValidity = '' } = places.get(messageId) ?? {};
    return folder !== undefined && uid !== undefined
      ? [{ sourceUid, folder, uid, uidValidity, destination: job.input.folder }]
      : [];
  });
  return { ...result, undo: [...undo, ...found] };
}
