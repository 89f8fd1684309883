import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import { PRESETS } from '../../../shared/accounts/presets.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { fail } from '../../kit/mail-input.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { ImapClient } from '../imap/imap-client.ts';
import { isServerRefusal } from '../imap/imap-failure.ts';
import { type DirectAccount, directAccount, noteAccessFailure, withClient } from '../mail-connection.ts';
import { resolveFolder } from '../mail-folder-roles.ts';
import { createFolder } from '../mail-folders.ts';
import type { Delivery, OutgoingMessage, SentCopy } from '../mail-provider.ts';
import type { MailServiceContext } from '../mail-service-context.ts';
import { buildLetter, type OutgoingLetter } from './outgoing-letter.ts';
import { bytesAsStream } from './slices.ts';
import { type SmtpTransport, smtpTransport } from './smtp-connection.ts';
import { type HandedOver, smtpSendError, UnconfirmedDelivery } from './smtp-send-error.ts';

/** How long the Sent folder is looked at before a letter leaves, while its writer waits. */
const LOOK_MS = 3_000;
/** How long the Sent folder is looked at for a scheduled letter, for which nobody waits. */
const LONG_LOOK_MS = 60_000;

/** A server without an index reads every letter that it searches: 50,000 take it up to 7 s, these less than 0.3 s. */
const NEWEST = 2_000;

/** Delivers a letter. Its copy is filed afterwards, when nothing that fails can have it sent again. */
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
  const recipients = await deliver(context, account, letter, signal);
  if (filesOwnCopy(account)) return { messageId, ...recipients, sentCopySaved: true };
  return { messageId, ...recipients, sentCopySaved: false, copy: { messageId, source } };
}

async function deliver(
  context: MailServiceContext,
  account: DirectAccount,
  { raw, messageId, recipients }: OutgoingLetter,
  signal?: AbortSignal,
): Promise<Pick<Delivery, 'accepted' | 'rejected'>> {
  let handedOver = 'nothing' as HandedOver;
  const connecting = new AbortController();
  // What the server may have is waited for.
  const giveUp = () => handedOver === 'all' || connecting.abort();
  signal?.addEventListener('abort', giveUp);
  if (signal?.aborted) giveUp();
  let token: string | undefined;
  try {
    // A token that was lent to this computer is handed back when the server refuses it.
    if (account.oauth) token = await context.getAccessToken(account);
    const transport = await smtpTransport(context, account, token, connecting.signal);
    followHandOver(transport, (state) => {
      handedOver = state;
    });
    try {
      const envelope = { from: account.email, to: recipients };
      const { accepted, rejected } = await transport.sendMail({
        envelope,
        raw: bytesAsStream(raw),
        messageId,
      });
      return { accepted: addressTexts(accepted), rejected: addressTexts(rejected) };
    } finally {
      transport.close();
    }
  } catch (error) {
    if (connecting.signal.aborted && handedOver !== 'all') {
      throw new UnreachedServer('Почтовый сервер не успел ответить.', { cause: error });
    }
    if (error instanceof UnreachedServer || errorCode(error)?.startsWith('MAIL_CLOUD_')) throw error;
    if (!noteAccessFailure(context, account, token, error)) throw smtpSendError(account, error, handedOver);
    const message = 'SMTP отклонил вход. Velmora обновляет доступ. Повторите отправку после обновления.';
    throw new UserError(message, { code: 'MAIL_CLOUD_AUTH_REJECTED', cause: error });
  } finally {
    signal?.removeEventListener('abort', giveUp);
  }
}

/** Tells what the server may have of the letter as soon as that changes. */
function followHandOver(transport: SmtpTransport, onChange: (handedOver: HandedOver) => void): void {
  transport.use('stream', ({ message }, done) => {
    const open = message.createReadStream.bind(message);
    // The letter flows only after the server has asked for it. The mark that ends it is sent only after its end.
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

/** A search right after the sending could miss the copy that Gmail itself makes. */
function filesOwnCopy({ smtp, imap }: DirectAccount): boolean {
  return smtp.host === PRESETS.gmail.smtp.host && imap.host === PRESETS.gmail.imap.host;
}

/** Another device may have sent the letter, or this one before its profile was restored from a backup. */
async function requireUnsent(
  context: MailServiceContext,
  account: MailAccount,
  messageId: string,
  { isUnattended }: OutgoingMessage,
  stopped?: AbortSignal,
): Promise<void> {
  const deadline = AbortSignal.timeout(isUnattended ? LONG_LOOK_MS : LOOK_MS);
  const signal = stopped ? AbortSignal.any([deadline, stopped]) : deadline;
  const look = async (client: ImapClient) =>
    isAmongNewest(client, await resolveFolder(client, 'Sent'), messageId);
  const isSent = await withClient(context, account, look, { signal, onlyReads: true }).catch(
    (cause: unknown) => {
      // A server that has no such folder, or refuses to search it, will say no more later.
      const isAnswered = cause instanceof UserError || isServerRefusal(cause);
      if (!isUnattended || isAnswered) return false;
      throw new UnreachedServer('Не удалось проверить папку «Отправленные».', { cause });
    },
  );
  if (isSent) throw new UnconfirmedDelivery('Письмо уже есть в папке «Отправленные».');
}

/** Puts the letter into the Sent folder, unless the server or an earlier attempt has done so. */
export async function fileSentCopy(
  context: MailServiceContext,
  account: MailAccount,
  { messageId, source }: SentCopy,
): Promise<void> {
  await withClient(context, account, async (client) => {
    const folder = await sentFolder(client);
    const isFiled = await isAmongNewest(client, folder, messageId).catch((error: unknown) => {
      // A second copy is better than none.
      if (isServerRefusal(error)) return false;
      throw error;
    });
    if (!isFiled) await client.append(folder, source, ['\\Seen']);
  });
}

async function isAmongNewest(client: ImapClient, folder: string, messageId: string): Promise<boolean> {
  const { exists } = await client.openMailbox(folder, { readOnly: true });
  if (exists === 0) return false;
  const seq = `${Math.max(1, exists - NEWEST + 1)}:*`;
  return (await client.search({ seq, header: { 'message-id': messageId } })).length > 0;
}

/** Many a new mailbox has only its inbox. */
async function sentFolder(client: ImapClient): Promise<string> {
  try {
    return await resolveFolder(client, 'Sent');
  } catch (error) {
    if (errorCode(error) !== 'FOLDER_MISSING') throw error;
    return (await createFolder(client, { name: 'Sent' })).path;
  }
}
