import type { MailAccount } from '../../../shared/accounts/account.ts';
import { type FlagChanges, flagChangesOf } from '../../../shared/mail/flag-changes.ts';
import { samePath } from '../../../shared/mail/folder.ts';
import { isUidValidity } from '../../../shared/mail/message.ts';
import { UserError } from '../../../shared/user-error.ts';
import { fail, folderName, messageUid } from '../../kit/input/mail-input.ts';
import { isFolderMissing, isMailboxFull, refusalOf } from '../../kit/mail-refusal.ts';
import type { BatchInput, BatchResult, MailAccess, UndoMove } from '../access/mail-access.ts';
import type { CopiedUids, FetchedMessage, ImapClient } from '../imap/imap-client.ts';
import { assertMailboxEpoch } from '../imap/imap-values.ts';
import { withClient } from '../service/mail-connection.ts';
import type { MailServiceContext } from '../service/mail-service-context.ts';
import { moveByCopying } from './copied-moves.ts';
import { withoutSecondCopies } from './earlier-copies.ts';
import { moveTargets, openReferredFolder, resolveFolder } from './mail-folder-roles.ts';

/** Sets or removes the read or starred flag of one message. */
export async function updateFlags(
  context: MailServiceContext,
  account: MailAccount,
  input: Parameters<MailAccess['updateFlags']>[1],
  signal?: AbortSignal,
): Promise<{ ok: true }> {
  const uid = messageUid(input.uid);
  folderName(input.folder);
  for (const value of [input.read, input.starred]) {
    if (value !== undefined && typeof value !== 'boolean') fail('Некорректные флаги письма');
  }
  const change = async (client: ImapClient): Promise<{ ok: true }> => {
    await openReferredFolder(client, input);
    const [found] = await client.fetch([uid], { uid: true });
    if (found?.uid !== uid) fail('Письмо не найдено', 'NOT_FOUND');
    await storeFlags(client, [uid], input, 'Сервер не изменил флаг письма', signal);
    return { ok: true };
  };
  return withClient(context, account, change, { signal });
}

/** Applies one change to many messages of a folder. Missing messages are no error. */
export async function batchMessages(
  context: MailServiceContext,
  account: MailAccount,
  input: BatchInput,
  signal?: AbortSignal,
): Promise<BatchResult> {
  const folder = folderName(input.folder);
  const uids = input.uids.map(messageUid);
  const work = async (client: ImapClient) => {
    const destination = await batchDestination(client, input);
    await client.openMailbox(folder);
    assertMailboxEpoch(client, input.uidValidity);
    const isMove = destination !== undefined;
    const found =
      uids.length > 0 ? await client.fetch(uids, { labels: isMove, size: input.copying !== undefined }) : [];
    assertMailboxEpoch(client, input.uidValidity);

    const present = new Map(found.map((row) => [row.uid, row]));
    const applied = uids.filter((uid) => present.has(uid));
    const gone = uids.filter((uid) => !present.has(uid));
    // Only with a valid UIDVALIDITY is it certain that the message is gone, and not a different one.
    const isProof = isUidValidity(input.uidValidity) && gone.length > 0;
    const outcome = { applied, ...(isProof && { missing: gone }) };

    if (input.action === 'archive') {
      // Gmail's archive is the folder of all mail: moved there, a letter loses only the label of the open folder.
      const inInbox = applied.filter((uid) => present.get(uid)?.labels?.has('\\Inbox'));
      if (inInbox.length > 0) await client.removeLabels(inInbox, ['\\Inbox']);
    }
    if (applied.length === 0 || (destination !== undefined && samePath(destination, folder))) {
      return { ...outcome, moved: false, undo: [] };
    }
    if (destination === undefined) {
      const changes = flagChangesOf(input.action) ?? fail('Некорректное массовое действие.');
      await storeFlags(client, applied, changes, 'Сервер не изменил флаги писем');
      return { ...outcome, moved: false, undo: [], changes };
    }
    const copied = await moveTo(client, found, destination, input);
    if (input.formerLabels) await giveLabels(client, destination, copied, input.formerLabels);
    const kept = await withoutSecondCopies(client, destination, copied, input);
    const undo = undoMoves(applied, kept, destination, folder).map((move) => {
      const labels = present.get(move.sourceUid)?.labels;
      return labels ? { ...move, labels: [...labels] } : move;
    });
    return { ...outcome, moved: true, destination, undo };
  };
  return withClient(context, account, work, { signal });
}

/** Restores labels that Gmail removes with some moves. The move itself succeeds even if this fails. */
async function giveLabels(
  client: ImapClient,
  folder: string,
  { uids }: CopiedUids,
  labels: ReadonlyMap<number, readonly string[]>,
): Promise<void> {
  const wanted = [...labels].flatMap(([sourceUid, names]) => {
    const uid = uids.get(sourceUid);
    return uid === undefined || names.length === 0 ? [] : [{ uid, names }];
  });
  if (wanted.length === 0) return;
  try {
    await client.openMailbox(folder);
    for (const alike of Map.groupBy(wanted, ({ names }) => JSON.stringify(names)).values()) {
      await client.addLabels(
        alike.map(({ uid }) => uid),
        alike[0]?.names ?? [],
      );
    }
  } catch {
    // Repeating the move wouldn't help.
  }
}

async function storeFlags(
  client: ImapClient,
  uids: readonly number[],
  { read, starred }: FlagChanges,
  refusal: string,
  signal?: AbortSignal,
): Promise<void> {
  const flags = [
    ['\\Seen', read],
    ['\\Flagged', starred],
  ] as const;
  for (const [flag, isSet] of flags) {
    if (isSet === undefined) continue;
    signal?.throwIfAborted();
    try {
      await (isSet ? client.addFlags(uids, [flag]) : client.removeFlags(uids, [flag]));
    } catch (error) {
      // A lost connection is passed on unchanged, so that the change is retried.
      throw refusalOf(error) === 'request'
        ? new UserError(refusal, { code: 'FLAG_FAILED', cause: error })
        : error;
    }
  }
}

async function moveTo(
  client: ImapClient,
  letters: readonly FetchedMessage[],
  destination: string,
  input: BatchInput,
): Promise<CopiedUids> {
  if (!client.movesExactly) {
    const message = 'Почтовый сервер не поддерживает безопасное массовое перемещение писем.';
    return fail(message, 'MOVE_UNSUPPORTED');
  }
  try {
    if (client.copiesToMove) return await moveByCopying(client, letters, destination, input);
    const uids = letters.map(({ uid }) => uid);
    return await client.move(uids, destination);
  } catch (error) {
    if (error instanceof UserError || refusalOf(error) !== 'request') throw error;
    if (isFolderMissing(error)) {
      const message = 'Папка отсутствует на сервере. Обновите список папок.';
      throw new UserError(message, { code: 'FOLDER_MISSING', cause: error });
    }
    const message = isMailboxFull(error)
      ? 'Письма не удалось переместить: в почтовом ящике нет места.'
      : 'Письма не удалось переместить';
    throw new UserError(message, { code: 'MOVE_FAILED', cause: error });
  }
}

/** The target folder of a move; undefined for a change of flags. */
function batchDestination(
  client: ImapClient,
  { action, destination }: BatchInput,
): Promise<string> | string | undefined {
  const role = moveTargets[action];
  if (role) return resolveFolder(client, role);
  return action === 'move' ? folderName(destination) : undefined;
}

/** An undo entry for each message whose new UID is known. It leads from `folder`, where they are now, to `destination`. */
function undoMoves(
  applied: readonly number[],
  { uidValidity, uids }: CopiedUids,
  folder: string,
  destination: string,
): UndoMove[] {
  if (uidValidity === '') return [];
  return applied.flatMap((sourceUid) => {
    const uid = uids.get(sourceUid);
    return uid === undefined ? [] : [{ sourceUid, uid, folder, uidValidity, destination }];
  });
}
