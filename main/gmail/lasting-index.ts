import type { MailAccount } from '../../shared/accounts/account.ts';
import { removeFile } from '../kit/files/held-files.ts';
import { loadedOnce } from '../kit/waiting/loaded-once.ts';
import type { SecretStore } from '../shell/desktop-shell.ts';
import { staleMailbox } from './gmail-errors.ts';
import { type IdentityIndex, type MailboxNumbers, openIdentityIndex } from './identity-index.ts';
import { isIndexDamage } from './index-damage.ts';

/**
 * The message numbers of all Gmail mailboxes while the program runs. A damaged index is replaced by an empty one:
 * Gmail still has all letters, and each mailbox gets a new epoch, so that no old number can refer to a wrong letter.
 */
export function createLastingIndex(path: string, secrets: SecretStore) {
  const opened = loadedOnce(open);
  const damaged = new WeakSet<IdentityIndex>();
  let discarded: IdentityIndex | undefined;

  async function open(): Promise<IdentityIndex> {
    await removeDiscarded();
    try {
      return await openIdentityIndex(path, secrets);
    } catch (error) {
      if (!isIndexDamage(error)) throw error;
      await removeIndex(path);
      return openIdentityIndex(path, secrets);
    }
  }

  async function removeDiscarded(): Promise<void> {
    if (!discarded) return;
    await discarded.close().catch(() => {});
    await removeIndex(path);
    discarded = undefined;
  }

  function discard(index: IdentityIndex): void {
    if (damaged.has(index)) return;
    damaged.add(index);
    discarded = index;
    opened.forget();
  }

  async function numbersOf(account: MailAccount): Promise<MailboxNumbers> {
    const index = await opened.get();
    /** Some damage is only noticed when a letter is looked up. Other operations that use the same numbers then fail too. */
    const guard =
      <Args extends unknown[], Result>(work: (...args: Args) => Result) =>
      (...args: Args): Result => {
        try {
          return work(...args);
        } catch (error) {
          if (isIndexDamage(error)) discard(index);
          throw damaged.has(index) ? staleMailbox(error) : error;
        }
      };
    const { epoch, uidFor, assign, lookup } = guard(index.mailbox)(account);
    return { epoch, uidFor: guard(uidFor), assign: guard(assign), lookup: guard(lookup) };
  }

  return {
    async ensureOpen(): Promise<void> {
      await opened.get();
    },
    numbersOf: (account: MailAccount) =>
      numbersOf(account).catch((error) => {
        if (!discarded) throw error;
        return numbersOf(account);
      }),

    async close(): Promise<void> {
      const index = await opened.getIfLoaded();
      opened.forget();
      await index?.close();
      await removeDiscarded();
    },
  };
}

async function removeIndex(path: string): Promise<void> {
  for (const ending of ['', '-wal', '-shm']) await removeFile(path + ending);
}
