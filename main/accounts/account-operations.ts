/*
 * Adds mailboxes, edits them, replaces a browser sign-in with an app password and copies an
 * address. An operation that changes a login loads the profile, builds a validated account, tests
 * it against the servers and writes it with mutate. The account as first loaded is kept until
 * then, because the write compares the profile with it. Other devices are told only after the
 * write, and callers receive the result of publicAccount, not the stored account.
 */
import type { MailAccount, PasswordAccount } from '../../shared/accounts/account.ts';
import type { UpdateAccountInput } from '../../shared/accounts/operations.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { JsonRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { inputText } from '../kit/input/input-text.ts';
import { sameJson } from '../kit/input/json-document.ts';
import { refusalOf } from '../kit/mail-refusal.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { mailOAuthType, publicAccount, validateAccount, withoutAccountGrant } from './mail-account.ts';
import { type CarryMailbox, chosenName, releasedAccount, storeNewAccount } from './released-mailbox.ts';
import type { ConnectionCheck } from './sign-in/connection-check.ts';
import { assertAvailableMailbox, findAccount, replaceAccount, requireUnchanged } from './stored-account.ts';
import { withTypedPassword } from './typed-password.ts';
import { personalYandexLogin } from './yandex-login.ts';

type Dependencies = ProfileStore & {
  mail: ConnectionCheck;
  clipboard: { writeText(text: string): Promise<void> };
  mailOAuth: { forget(accountId: string): void };
  carryMailbox: CarryMailbox;
  /** Called after a successful sign-in, so that the download retries a mailbox that failed earlier. */
  signInWorks: (accountId: string) => void;
  /** Publishes the change to the user's other computers. Waits only briefly and never fails. */
  syncMailboxChanges: () => Promise<void>;
};

/**
 * Adds and edits mailboxes. The connection is tested before the write and outside the write queue; the write then
 * fails if the account was changed meanwhile.
 */
export function createAccountOperations(dependencies: Dependencies) {
  const { load, mutate, mail, clipboard, mailOAuth, carryMailbox, signInWorks, syncMailboxChanges } =
    dependencies;

  return {
    async addAccount(input) {
      // Read as a plain record, so that fields the input type doesn't offer are noticed and
      // refused instead of being stored.
      const { oauth, cloudConnection, ...fields }: JsonRecord = input;
      if (oauth !== undefined) throw new UserError('Для OAuth используйте вход через браузер.');
      if (cloudConnection !== undefined) throw new UserError('Подключите этот ящик через Velmora Sync.');
      const profile = await load();
      // A mailbox released from sync may still hold this address. Its id is reused, so data stored
      // under that id belongs to the mailbox again.
      const released = releasedAccount(profile, fields.email);
      const { id, emoji, color } = released ?? {};
      const displayName = chosenName(fields, released);
      // The order matters: a typed emoji or color replaces the released one, while displayName and
      // id come last, so an id in the input has no effect.
      const account = withTypedPassword(validateAccount({ emoji, color, ...fields, displayName, id }));
      // Comes before the connection test, so a duplicate is refused without contacting a server.
      // The write checks again, because the same address may be added during the test.
      assertAvailableMailbox(profile, account);
      await mail.testConnection(account);
      await mutate((newest) =>
        storeNewAccount(newest, account, { carryMailbox, taken: 'Этот аккаунт уже добавлен.' }),
      );
      await syncMailboxChanges();
      return publicAccount(account);
    },

    async updateAccount(input) {
      const stored = findAccount(await load(), input.id);
      return stored.password === undefined ? updateAppearance(stored, input) : updateLogin(stored, input);
    },

    async useMailAppPassword(input) {
      const accountId = inputText(input.accountId, 'аккаунт', 128);
      const stored = findAccount(await load(), accountId);
      // The rest is kept without oauth, so the new account has a password as its only way to sign
      // in.
      const { oauth, ...kept } = stored;
      if (!oauth || stored.cloudConnection || !mailOAuthType(stored.provider)) {
        throw new UserError(
          'Эта смена способа входа доступна для Gmail и Яндекс Почты, подключённых через браузер.',
        );
      }
      const { password } = input;
      // The tested account can differ from the one passed in: for Yandex it may carry the short
      // login. Everything below must use this result.
      const account = await testedAppPassword(withTypedPassword(validateAccount({ ...kept, password })));
      await mutate((profile) => {
        requireUnchanged(profile, stored);
        replaceAccount(profile, account);
        carryMailbox(profile, stored, account);
      });
      // The tokens in memory are dropped only after the write. If the test or the write fails, the
      // browser sign-in goes on working.
      mailOAuth.forget(account.id);
      signInWorks(account.id);
      await syncMailboxChanges();
      return publicAccount(account);
    },

    async copyAccountEmail(accountId) {
      const { email } = findAccount(await load(), inputText(accountId, 'аккаунт', 128));
      await clipboard.writeText(email);
    },
  } satisfies Partial<OperationTable>;

  /** For accounts that sign in through the browser or the sync service: only name, emoji and color can change. */
  async function updateAppearance(stored: MailAccount, input: UpdateAccountInput) {
    const { username, password, imap, smtp } = input;
    const editsLogin = [username, password, imap, smtp].some((value) => value !== undefined);
    // For Outlook outside the sync, a name alone is refused, but a name with an emoji or color
    // passes, even with an empty one. A change to the login is refused in either case.
    if (stored.provider === 'outlook' && (editsLogin || (!stored.cloudConnection && !editsBadge(input)))) {
      throw new UserError('Переподключите этот почтовый аккаунт через Microsoft.');
    }
    if (editsLogin) throw new UserError('Изменить способ входа можно через повторное подключение.');
    return mutate((profile) => {
      // The comparison leaves out the sign-in grant, which may be renewed at any time without the
      // user editing anything.
      const current = requireUnchanged(profile, stored, withoutAccountGrant);
      // Built from the current account, not the one loaded earlier, so a grant renewed meanwhile
      // isn't overwritten with the old one.
      const account = validateAccount({ ...current, ...appearanceOf(current, input) });
      replaceAccount(profile, account);
      return publicAccount(account);
    });
  }

  async function updateLogin(stored: PasswordAccount, input: UpdateAccountInput) {
    // An empty username or password means unchanged, hence || for these two. Server settings
    // replace the stored ones as a whole.
    const edited = validateAccount({
      ...stored,
      ...appearanceOf(stored, input),
      username: input.username || stored.username,
      password: input.password || stored.password,
      imap: input.imap ?? stored.imap,
      smtp: input.smtp ?? stored.smtp,
    });
    // Only a newly typed password is cleaned. The stored one stays exactly as it was accepted.
    const account = input.password ? withTypedPassword(edited) : edited;
    // loginOf leaves out the password, so a new password for the same server and username isn't a
    // changed connection.
    const connectionChanged = !sameJson(loginOf(account), loginOf(stored));
    const passwordChanged = account.password !== stored.password;
    // The stored password is never sent to a newly entered server.
    if (connectionChanged && !input.password) {
      throw new UserError('Введите пароль приложения для изменённых настроек подключения.');
    }
    // { displayName, color } alone is saved without contacting a server, so it also works offline.
    // { displayName } alone is tested, and so is an edit that changes nothing.
    const isTested = !editsBadge(input) || connectionChanged || passwordChanged;
    if (isTested) await mail.testConnection(account);
    await mutate((profile) => {
      requireUnchanged(profile, stored);
      replaceAccount(profile, account);
      // A new password alone leaves the mailbox the same, so there is nothing to carry over.
      if (connectionChanged) carryMailbox(profile, stored, account);
    });
    if (isTested) signInWorks(account.id);
    // Names and badges don't trigger this call; only a changed login does.
    if (connectionChanged || passwordChanged) await syncMailboxChanges();
    return publicAccount(account);
  }

  // Returns the account that the servers accepted. A Yandex mailbox refused under its full login
  // gets one more attempt with the short one.
  async function testedAppPassword(account: MailAccount): Promise<MailAccount> {
    try {
      await mail.testConnection(account);
      return account;
    } catch (error) {
      const username = personalYandexLogin(account);
      // Only a refused sign-in is worth another attempt. A network failure, for example, is passed
      // on as it is, and so is an error when there's no other login to try.
      if (!username || username === account.username || refusalOf(error) !== 'sign-in') throw error;
      const shortLogin = validateAccount({ ...account, username });
      await mail.testConnection(shortLogin);
      return shortLogin;
    }
  }
}

/** An empty emoji or color counts as a change: it removes the old one. */
function editsBadge({ emoji, color }: UpdateAccountInput): boolean {
  return emoji !== undefined || color !== undefined;
}

/**
 * Uses ??, so an empty emoji or color gets through and can remove the old one, while an omitted
 * field keeps its value.
 */
function appearanceOf(stored: MailAccount, { displayName, emoji, color }: UpdateAccountInput) {
  return {
    displayName: displayName ?? stored.displayName,
    emoji: emoji ?? stored.emoji,
    color: color ?? stored.color,
  };
}

function loginOf({ username, imap, smtp }: MailAccount) {
  return { username, imap, smtp };
}
