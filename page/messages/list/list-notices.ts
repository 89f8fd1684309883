import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import { needsSignIn } from '../../accounts/connection-status.ts';
import { pluralRu } from '../../kit/format.ts';
import { copiesToTell } from '../../workspace/list-texts.ts';
import type { WorkspaceState } from '../../workspace/workspace-state.ts';
import type { WorkspaceView } from '../../workspace/workspace-view.ts';

export type ListNotice = {
  text: string;
  /** The button to offer: try again, sign in to sync, or sign in to the mailboxes. */
  remedy: 'retry' | 'sync' | 'accounts';
  accounts: PublicMailAccount[];
};
/** A message about one account or the whole list. */
type Remark = { address?: string | undefined; message: string };

/** Further mailboxes are only counted. */
const MAX_NAMED = 2;
const SHARED_TEXTS = { sync: 'Войдите в Velmora Sync.', accounts: 'Требуется повторный вход.' };

/** Combines all messages with the same remedy into one notice. */
export function listNotices(state: WorkspaceState, { accounts }: WorkspaceView): ListNotice[] {
  const accountOf = (id: string | undefined) => accounts.find((account) => account.id === id);
  const isSignedIn = state.snapshot.sync.connected;
  const failures = state.feed.errors.map(({ accountId, message }) => {
    const account = accountOf(accountId);
    return { account, address: account?.email, message, remedy: remedyFor(account, isSignedIn) };
  });

  const signIns = (['sync', 'accounts'] as const).flatMap((remedy): ListNotice[] => {
    const waiting = failures.filter((failure) => failure.remedy === remedy);
    if (waiting.length === 0) return [];
    const remarks =
      waiting.length === 1 ? waiting : waiting.map((one) => ({ ...one, message: SHARED_TEXTS[remedy] }));
    return [{ text: noticeText(remarks), remedy, accounts: waiting.flatMap(({ account }) => account ?? []) }];
  });

  // A mailbox without a sign-in shows stored letters anyway, so they need no notice.
  const isWaiting = (id: string) => signIns.some((notice) => notice.accounts.some((one) => one.id === id));
  const copies = copiesToTell(state).filter((id) => !isWaiting(id));
  const text = noticeText([
    ...failures.filter(({ remedy }) => remedy === 'retry'),
    ...copies.map((id) => ({
      address: accountOf(id)?.email ?? 'Аккаунт',
      message: 'показана офлайн-копия.',
    })),
  ]);
  return text ? [{ text, remedy: 'retry', accounts: [] }, ...signIns] : signIns;
}

function remedyFor(account: PublicMailAccount | undefined, isSignedIn: boolean): ListNotice['remedy'] {
  if (account?.cloudConnection && !isSignedIn) return 'sync';
  return account && needsSignIn(account) ? 'accounts' : 'retry';
}

/** Combines equal messages of several accounts into one line. */
function noticeText(remarks: readonly Remark[]): string {
  const lines = [...Map.groupBy(remarks, ({ message }) => message)].map(([message, same]) => {
    const addresses = same.flatMap(({ address }) => address ?? []);
    const who =
      addresses.length > MAX_NAMED
        ? pluralRu(addresses.length, 'аккаунт', 'аккаунта', 'аккаунтов')
        : addresses.join(', ');
    return who ? `${who}: ${message}` : message;
  });
  return lines.join('\n');
}
