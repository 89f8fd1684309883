import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { fail } from '../../kit/input/mail-input.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { Delivery, OutgoingMessage } from '../access/mail-access.ts';
import { type DirectAccount, directAccount } from '../service/direct-account.ts';
import { credentials, noteAccessFailure } from '../service/mail-connection.ts';
import type { MailServiceContext } from '../service/mail-service-context.ts';
import { buildLetter, type OutgoingLetter } from './outgoing-letter.ts';
import { ownCopyOf } from './own-copy.ts';
import { hasOwnCopy, requireUnsent } from './sent-folder.ts';
import { bytesAsStream } from './slices.ts';
import { smtpTransport } from './smtp-connection.ts';
import { type HandedOver, smtpSendError, UnconfirmedDelivery } from './smtp-send-error.ts';
import type { SmtpTransport } from './smtp-transport.ts';

/** Sends a letter. The copy is stored in a separate step, whose failure can't cause a second delivery. */
export async function sendMessage(
  context: MailServiceContext,
  input: MailAccount,
  message: OutgoingMessage,
  signal?: AbortSignal,
): Promise<Delivery> {
  const account = directAccount(input);
  const isOverGmailApi = isManagedGmail(account);
  const letter = await buildLetter(context, account, message, isOverGmailApi);
  if (isOverGmailApi) {
    if (!context.sendGmail) return fail('Подключение Gmail API недоступно.', 'GMAIL_API_UNAVAILABLE');
    return context.sendGmail(account, letter);
  }
  const { messageId, raw: source } = letter;
  if (message.onceAs !== undefined) await requireUnsent(context, account, messageId, message, signal);
  const ownCopy = ownCopyOf(account);
  const recipients = await deliver(context, account, letter, message, signal).catch(
    async (error: unknown) => {
      const mayBeProved = error instanceof UnconfirmedDelivery && ownCopy !== 'never';
      if (mayBeProved && (await hasOwnCopy(context, account, messageId, signal))) return undefined;
      throw error;
    },
  );
  // The answer was lost, so it isn't known which recipients the server has refused.
  if (!recipients) return { messageId, accepted: [], rejected: [], sentCopySaved: true };
  if (ownCopy === 'at once') return { messageId, ...recipients, sentCopySaved: true };
  const copy = { messageId, source, ...(ownCopy === 'soon' && { mayComeByItself: true as const }) };
  return { messageId, ...recipients, sentCopySaved: false, copy };
}

async function deliver(
  context: MailServiceContext,
  account: DirectAccount,
  { raw, messageId, recipients }: OutgoingLetter,
  { isUnattended }: OutgoingMessage,
  signal?: AbortSignal,
): Promise<Pick<Delivery, 'accepted' | 'rejected'>> {
  let handedOver = 'nothing' as HandedOver;
  const connecting = new AbortController();
  // Once the server may have the whole letter, its answer is awaited even after a cancellation.
  const giveUp = () => handedOver === 'all' || connecting.abort();
  signal?.addEventListener('abort', giveUp);
  if (signal?.aborted) giveUp();
  let token: string | undefined;
  try {
    // Kept for the error handling, which reports a token that the server has refused.
    if (account.oauth) token = await context.getAccessToken(account);
    const { refused } = context.connections;
    const login = { ...account.smtp, auth: await credentials(context, account, token) };
    if (isUnattended) refused.check(login);
    const transport = await smtpTransport(context, account, token, connecting.signal);
    followHandOver(transport, (state) => {
      handedOver = state;
    });
    try {
      // With the size, a server refuses a letter that is too large before it is uploaded.
      const envelope = { from: account.email, to: recipients, size: raw.length };
      const { accepted, rejected } = await transport.sendMail({
        envelope,
        raw: bytesAsStream(raw),
        messageId,
      });
      refused.note(login);
      return { accepted: addressTexts(accepted), rejected: addressTexts(rejected) };
    } catch (error) {
      refused.note(login, error);
      throw error;
    } finally {
      transport.close();
    }
  } catch (error) {
    if (connecting.signal.aborted && handedOver !== 'all') {
      throw new UnreachedServer('Почтовый сервер не успел ответить.', { cause: error });
    }
    if (error instanceof UnreachedServer || errorCode(error)?.startsWith('MAIL_CLOUD_')) throw error;
    if (!(await noteAccessFailure(context, account, token, error)))
      throw smtpSendError(account, error, handedOver);
    const message = 'SMTP отклонил вход. Velmora обновляет доступ. Повторите отправку после обновления.';
    throw new UserError(message, { code: 'MAIL_CLOUD_AUTH_REJECTED', cause: error });
  } finally {
    signal?.removeEventListener('abort', giveUp);
  }
}

/** Reports how much of the letter the server may have, whenever that changes. */
function followHandOver(transport: SmtpTransport, onChange: (handedOver: HandedOver) => void): void {
  transport.use('stream', ({ message }, done) => {
    const open = message.createReadStream.bind(message);
    // The letter is read only after the server has accepted the DATA command, and the final dot is sent only after
    // the letter's end.
    message.createReadStream = () =>
      open()
        .once('resume', () => onChange('a part'))
        .once('end', () => onChange('all'));
    done();
  });
}

function addressTexts(addresses: readonly (string | { address: string })[] = []): string[] {
  return addresses.map((entry) => (typeof entry === 'string' ? entry : entry.address));
}
