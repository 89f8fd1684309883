import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MailAction, MailActionResult } from '../../shared/mail/listing.ts';
import { isFolderPath, type MutationSummary, messagePlace } from '../../shared/mail/message.ts';
import { matches } from '../../shared/text.ts';
import { UserError } from '../../shared/user-error.ts';
import { mailError } from '../kit/mail-error.ts';
import type { BatchInput, BatchResult } from '../mail/access/mail-access.ts';
import { withMethodEpoch } from '../mail/access/method-reference.ts';
import { validMessageRef } from './message-reference.ts';

const ACTIONS = /^(?:read|unread|star|unstar|archive|trash|spam|move)$/;

export type SubmitBatch = (
  account: MailAccount,
  batch: BatchInput,
  summaries: Map<number, MutationSummary>,
) => Promise<BatchResult>;

/** Actions that differ only in their message, so one batch carries them out. */
type ActionGroup = {
  accountId: string;
  batch: Omit<BatchInput, 'uids'>;
  entries: { index: number; action: MailAction }[];
};

/**
 * Carries out up to 1000 actions, with one batch per account, folder and action. Returns one result per action, in
 * the same order. If a batch fails, only its own messages fail.
 */
export async function applyMailActions(
  findAccount: (accountId: string) => Promise<MailAccount>,
  input: readonly MailAction[],
  submitBatch: SubmitBatch,
): Promise<MailActionResult[]> {
  if (!Array.isArray(input) || input.length < 1 || input.length > 1000) {
    throw new UserError('Выберите от 1 до 1000 писем.');
  }
  const groups = Map.groupBy(groupActions(input.map(normalizeAction)), (group) => group.accountId);
  const results = new Array<MailActionResult>(input.length);
  await Promise.all(
    [...groups.values()].map(async (groupsOfAccount) => {
      for (const group of groupsOfAccount) {
        const resultOf = await runGroup(group);
        for (const { index, action } of group.entries) results[index] = resultOf(action);
      }
    }),
  );
  return results;

  async function runGroup({ accountId, batch, entries }: ActionGroup) {
    const uids = [...new Set(entries.map(({ action }) => action.uid))];
    const summaries = new Map<number, MutationSummary>();
    for (const { action } of entries) if (action.summary) summaries.set(action.uid, action.summary);
    try {
      const account = await findAccount(accountId);
      return resultReader(await submitBatch(account, { ...batch, uids }, summaries));
    } catch (error) {
      const message = mailError(error);
      return (): MailActionResult => ({ error: message });
    }
  }
}

function normalizeAction(value: unknown): MailAction {
  if (!isMailAction(value)) throw new UserError('Некорректное массовое действие.');
  const { accountId, action, destination, summary } = value;
  return {
    accountId,
    ...messagePlace(value),
    action,
    ...(action === 'move' && destination !== undefined && { destination }),
    ...(summary && { summary }),
  };
}

function isMailAction(value: unknown): value is MailAction {
  if (!validMessageRef(value)) return false;
  const { action, destination, uidValidity }: Partial<MailAction> = value;
  return (
    matches(action, ACTIONS) &&
    (uidValidity === undefined || matches(uidValidity, /^\d{1,20}$/)) &&
    (action !== 'move' || isFolderPath(destination))
  );
}

function groupActions(actions: readonly MailAction[]): ActionGroup[] {
  const groups = new Map<string, ActionGroup>();
  for (const [index, entry] of actions.entries()) {
    const { accountId, uid: _uid, summary: _summary, ...batch } = entry;
    const { folder, uidValidity, methodEpoch, action, destination } = batch;
    const key = JSON.stringify([accountId, folder, uidValidity, methodEpoch, action, destination]);
    const group: ActionGroup = groups.get(key) ?? { accountId, batch, entries: [] };
    group.entries.push({ index, action: entry });
    groups.set(key, group);
  }
  return [...groups.values()];
}

/** Returns a function that picks a message's result, and the action to undo its move, from its batch. */
function resultReader(result: BatchResult): (action: MailAction) => MailActionResult {
  const applied = new Set(result.applied);
  const missing = new Set(result.missing);
  const undoByUid = new Map(result.undo.map((undo) => [undo.sourceUid, undo]));
  return (action) => {
    const { uid } = action;
    if (!applied.has(uid)) {
      return { error: 'Письмо уже отсутствует в папке.', ...(missing.has(uid) && { missing: true }) };
    }
    const moved = result.moved === true;
    const back = undoByUid.get(uid);
    return back ? { moved, undo: moveBack(action, back) } : { moved };
  };
}

/** Returns the action that undoes the move of a message. */
function moveBack(
  { accountId, methodEpoch }: Pick<MailAction, 'accountId' | 'methodEpoch'>,
  back: BatchResult['undo'][number],
): MailAction {
  return {
    accountId,
    ...withMethodEpoch(messagePlace(back), methodEpoch),
    action: 'move',
    destination: back.destination,
    ...(back.summary && { summary: back.summary }),
  };
}
