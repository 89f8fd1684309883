/*
 * Connects new mailboxes and renews the sign-in of stored ones through the browser, for the preset
 * providers and for Microsoft. Each path checks what it can first, then passes `authorize` a
 * callback that receives the grant. Both callbacks end in `saveOAuthAccount`, which tests the
 * connection, writes the profile and then updates the token cache, in that order. The profile can
 * change while the user is in the browser, so availability is checked again within the final
 * write.
 */
import { randomUUID } from 'node:crypto';
import type { MailAccount, PublicMailAccount } from '../../../shared/accounts/account.ts';
import { hasBrowserSignIn } from '../../../shared/accounts/presets.ts';
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import { publicAccount, validateAccount, withoutAccountGrant } from '../mail-account.ts';
import { type CarryMailbox, chosenName, releasedAccount, storeNewAccount } from '../released-mailbox.ts';
import { microsoftConfiguration } from '../sign-in-servers.ts';
import { assertAvailableMailbox, findAccount, replaceAccount, requireUnchanged } from '../stored-account.ts';
import type { ConnectionCheck } from './connection-check.ts';
import type { MailOAuthService } from './mail-oauth.ts';
import type { MicrosoftOAuth } from './microsoft-oauth.ts';
import type { OAuthGrant } from './token-endpoint.ts';

type Dependencies = ProfileStore & {
  mail: ConnectionCheck;
  mailOAuth: MailOAuthService;
  microsoftOAuth: MicrosoftOAuth;
  carryMailbox: CarryMailbox;
  /** Called after a successful sign-in, to clear an earlier failure of the mailbox. */
  signInWorks: (accountId: string) => void;
};

/** A sign-in completed in the browser, with its account. */
type FinishedSignIn = {
  /**
   * Has the id of a released account if it takes that account's place. `previous` is undefined in
   * that case.
   */
  account: MailAccount;
  /** The stored account, if it was signed in again. */
  previous: MailAccount | undefined;
  grant: OAuthGrant;
  signal: AbortSignal;
  service: Pick<MailOAuthService, 'cacheGrant' | 'forget'>;
  /** The message if the mail server refuses the sign-in for an unknown reason. */
  refused: string;
};

/** Connects mailboxes through the browser. An account is stored only after its servers have accepted the new access. */
export function createBrowserSignIn(dependencies: Dependencies) {
  const { load, mutate, mail, mailOAuth, microsoftOAuth, carryMailbox, signInWorks } = dependencies;
  async function saveOAuthAccount(signIn: FinishedSignIn): Promise<PublicMailAccount> {
    const { previous, grant, signal, service, refused } = signIn;
    const { accessToken, refreshToken, expiresAt } = grant;
    // With a refresh token, the access token isn't stored in the profile but goes to `cacheGrant`
    // below. Without one, the access token has to be stored with its expiry, because nothing could
    // renew it.
    const kept = refreshToken ? { refreshToken } : { accessToken, accessTokenExpiresAt: expiresAt };
    const account = validateAccount({ ...signIn.account, oauth: { ...signIn.account.oauth, ...kept } });
    // An early check, so that an unavailable mailbox fails before the mail servers are contacted.
    assertAvailableMailbox(await load(), account);
    await mail.testConnection(account, accessToken, signal).catch((error: unknown) => {
      throw explainRefusal(error, refused);
    });
    await mutate((profile) => {
      // Thrown before the first change, so a sign-in cancelled during the connection test leaves
      // the profile as it was.
      signal.throwIfAborted();
      if (previous) {
        assertAvailableMailbox(profile, account);
        // The new account was built from `previous`. Writing it over a version that was edited
        // meanwhile would undo that edit.
        requireUnchanged(profile, previous, withoutAccountGrant);
        replaceAccount(profile, account);
        carryMailbox(profile, previous, account);
      } else storeNewAccount(profile, account, { carryMailbox });
    });
    // Reached only after a successful write. Without a refresh token the stored access token is
    // the current one, so a token cached earlier under this id has to go.
    if (refreshToken) service.cacheGrant(account, grant);
    else service.forget(account.id);
    signInWorks(account.id);
    return publicAccount(account);
  }

  // For a new mailbox the address is known only after the browser sign-in, so the account is built
  // inside the callback. `connectMicrosoft` gets the address as input and builds its account
  // beforehand.
  async function connectMailOAuthAccount(
    provider: string,
    previous?: MailAccount,
  ): Promise<PublicMailAccount> {
    if (!hasBrowserSignIn(provider)) {
      throw new UserError('Выберите Gmail или Яндекс Почту.');
    }
    // Applies only to signing in again. A released account also has a `cloudConnection`, but can
    // be replaced by connecting its address as a new mailbox.
    if (previous?.cloudConnection) throw connectedElsewhere();
    const profile = await load();
    const client = mailOAuth.configuration(profile, provider, previous?.oauth?.clientId);
    if (previous) assertAvailableMailbox(profile, previous);
    return mailOAuth.authorize(provider, client, previous?.email, async ({ email, ...grant }, signal) => {
      // Loaded again, because the profile may have changed while the user was in the browser. A
      // released account with this address passes on its id, name, emoji and colour; otherwise a
      // new id is generated.
      const taken = previous ?? releasedAccount(await load(), email);
      const { id = randomUUID(), displayName, emoji, color } = taken ?? {};
      const oauth = { clientId: client.clientId };
      return saveOAuthAccount({
        account: validateAccount({ id, provider, email, displayName, emoji, color, oauth }),
        previous,
        grant,
        signal,
        service: mailOAuth,
        refused:
          'Почтовый сервер отклонил вход. Проверьте, что в браузере выбран нужный ящик и для него разрешены IMAP и SMTP.',
      });
    });
  }

  return {
    async connectMailOAuth({ provider }) {
      return connectMailOAuthAccount(provider);
    },

    async reconnectMailOAuth({ accountId }) {
      const previous = findAccount(await load(), accountId);
      // The stored provider goes through the same check as one from the page, so an account
      // without browser sign-in is rejected there.
      return connectMailOAuthAccount(previous.provider, previous);
    },

    async cancelMailOAuth() {
      mailOAuth.cancel();
    },

    async connectMicrosoft(input) {
      const profile = await load();
      const previous = input.id === undefined ? undefined : findAccount(profile, input.id);
      if (previous && previous.provider !== 'outlook') {
        throw new UserError('Этот почтовый аккаунт не использует Microsoft.');
      }
      if (previous?.cloudConnection) throw connectedElsewhere();
      const taken = previous ?? releasedAccount(profile, input.email);
      const configuration = microsoftConfiguration(input);
      const account = validateAccount({
        id: taken?.id,
        provider: 'outlook',
        email: taken?.email ?? input.email,
        displayName: previous ? input.displayName || previous.displayName : chosenName(input, taken),
        emoji: input.emoji ?? taken?.emoji,
        color: input.color ?? taken?.color,
        oauth: configuration,
      });
      // Checked before the browser opens, so the user doesn't complete a sign-in that can't be
      // saved.
      assertAvailableMailbox(profile, account);
      // The callback passes on `previous`, not `taken`. A released account is thus replaced
      // through `storeNewAccount`, which checks at the time of the write whether it is still
      // released.
      return microsoftOAuth.authorize(configuration, account.email, async (grant, signal) =>
        saveOAuthAccount({
          account,
          previous,
          grant,
          signal,
          service: microsoftOAuth,
          refused:
            'Microsoft подтвердил вход, но почтовый сервер отклонил подключение. Проверьте выбранный тип аккаунта и разрешения IMAP и SMTP.',
        }),
      );
    },

    async cancelMicrosoftAuth() {
      microsoftOAuth.cancel();
    },
  } satisfies Partial<OperationTable>;
}

/**
 * An error with this code keeps its own message after a note that the browser step succeeded. Any
 * other error gets the provider's general message, with the original as its cause.
 */
function explainRefusal(error: unknown, refused: string): UserError {
  const code = 'MAIL_CONNECTION_CHECK';
  const classified = error instanceof Error && errorCode(error) === code;
  return classified
    ? new UserError(`Вход в браузере выполнен. ${error.message}`, { code, cause: error })
    : new UserError(refused, { cause: error });
}

function connectedElsewhere(): UserError {
  return new UserError('Переподключите этот ящик через Velmora Sync.');
}
