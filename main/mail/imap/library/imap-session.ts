import type { ImapAttribute, ImapResponse, NamespaceObject } from 'imapflow';
import type { MailProviderKey } from '../../../../shared/accounts/presets.ts';
import { MAX_MESSAGE_BYTES } from '../../access/mail-limits.ts';
import type { ImapSettings } from '../../service/server-settings.ts';
import type { Namespace, OpenMailbox } from '../imap-client.ts';
import { connectionLost, imapFailure } from '../imap-failure.ts';
import { AnswerLimits, MAX_NUMBERS_BYTES } from './answer-limits.ts';
import {
  type Argument,
  type CommandOptions,
  type Completed,
  enhanceCommandError,
  type HiddenMembers,
  hasCapability,
  type Line,
  type OnRow,
  packMessageRange,
  type Token,
  type Untagged,
} from './imap-library.ts';
import { withoutForbiddenMarks } from './message-marks.ts';
import { OPENS_OR_LEAVES, PipelinedConnection } from './pipelined-connection.ts';
import { tlsTransport } from './tls-transport.ts';
import { readUsualRow } from './usual-row.ts';

type NamespaceAnswer = Partial<NamespaceObject> & { error?: boolean; status?: string; text?: string };
const NAMES_FOLDERS = /^(?:SELECT|EXAMINE|CREATE|DELETE|RENAME|APPEND)$/;

/**
 * The library's connection with a faster start. The library sends half a dozen commands before the first real one.
 * That takes too long for a connection that serves a single click, and most of the answers aren't needed.
 */
export class ImapSession extends PipelinedConnection {
  readonly limits = new AnswerLimits();
  /** The folder selected last by a view. */
  examined: { path: string; mailbox: Promise<OpenMailbox> } | undefined;
  /** Readers that are waiting for message parts, with their folder. */
  readonly partReaders = new Map<OnRow, unknown>();
  readonly #alwaysXoauth2: boolean;
  readonly #plainSignIn: string | undefined;
  #ownNamespace: Namespace | undefined;
  /** Ends with the first commands, which nobody waits for. */
  #settingUp: Promise<unknown> | undefined;

  constructor(settings: ImapSettings, provider: MailProviderKey) {
    super(
      {
        ...settings,
        secure: true,
        transport: tlsTransport,
        tls: { minVersion: 'TLSv1.2', rejectUnauthorized: true },
        disableAutoIdle: true,
        logger: false,
        clientInfo: { name: 'Velmora Mail', version: false, vendor: false, 'support-url': false },
        maxLiteralSize: MAX_MESSAGE_BYTES,
        maxLineLength: MAX_NUMBERS_BYTES,
        maxResponseSize: 2 * MAX_MESSAGE_BYTES,
      },
      settings,
    );
    this.#alwaysXoauth2 = provider === 'yandex' && 'accessToken' in settings.auth;
    const { auth } = settings;
    if ('pass' in auth) this.#plainSignIn = Buffer.from(`\0${auth.user}\0${auth.pass}`).toString('base64');
    // The next command reports this error. Without a listener, it would end the program.
    this.on('error', () => {});
  }

  override async handleResponse(line: Line): Promise<boolean> {
    if (this.limits.isPassedOver(line.payload)) return true;
    const onRow = this.currentRequest ? this.currentRequest.options.onRow : undefined;
    const row = onRow && readUsualRow(line.payload, line.literals);
    if (row) {
      onRow(row);
      return true;
    }
    return super.handleResponse({ ...line, payload: withoutForbiddenMarks(line.payload) });
  }

  /** Called by the library after the server's greeting. */
  async startSession(): Promise<void> {
    await this.run('CAPABILITY');
    if (this.#alwaysXoauth2) await this.#authenticateWithXoauth2();
    else await this.authenticate();
    // A server with both protocol revisions may support exact moves only in the newer one.
    const wanted = !this.canMoveExactly && this.capabilities.has('IMAP4rev2') ? ['IMAP4rev2'] : [];
    // CONDSTORE adds a change counter to each folder.
    if (this.capabilities.has('CONDSTORE')) wanted.push('CONDSTORE');
    const settingUp = Promise.all([
      // Some servers allow no folder to be opened before the client has identified itself.
      this.capabilities.has('ID') && this.run('ID', this.clientInfo),
      wanted.length > 0 && this.run('ENABLE', wanted),
    ]);
    // IMAP4rev2 encodes folder names differently, so its activation must be complete first. Otherwise commands can
    // follow at once.
    if (wanted.includes('IMAP4rev2')) await settingUp;
    // The next command reports this error.
    this.#settingUp = settingUp.catch(() => {});
    // With WITHIN, the library would search by seconds instead of whole days.
    this.capabilities.delete('WITHIN');
    this.usable = true;
  }

  get canMove(): boolean {
    return hasCapability(this, 'MOVE');
  }
  get canMoveExactly(): boolean {
    return this.canMove || hasCapability(this, 'UIDPLUS');
  }
  /** Whether literals can be sent without waiting for the server's request. */
  get canSendLiterals(): boolean {
    return this.capabilities.has('LITERAL+') || hasCapability(this, 'LITERAL-');
  }

  /** Whether the session is signed in and no operation has left a command running. */
  async isIdle(): Promise<boolean> {
    await this.#settingUp;
    return this.usable && !this.isAsking;
  }

  select(path: string, readOnly: boolean) {
    // Registered first, because the library would otherwise list an unknown folder before opening it.
    this.folders.set(path, { path });
    return this.mailboxOpen(path, { readOnly });
  }

  /** Closes the folder without removing messages. Returns false if it is still open. */
  async leaveFolder(): Promise<boolean> {
    const { mailbox } = this;
    if (!mailbox && !this.examined) return true;
    if (!mailbox) {
      // The folder was opened read-only, so CLOSE removes nothing.
      await this.execute(hasCapability(this, 'UNSELECT') ? 'UNSELECT' : 'CLOSE', []);
      return true;
    }
    // Without UNSELECT only CLOSE is left, which removes deleted messages unless the folder is read-only.
    if (!hasCapability(this, 'UNSELECT') && !mailbox.readOnly) {
      const reopened = await this.mailboxOpen(mailbox.path, { readOnly: true }).catch(() => undefined);
      if (!reopened?.readOnly) return false;
    }
    await this.run('CLOSE', { unselect: true });
    return !this.mailbox;
  }

  /** The library's own commands go through this method too. */
  override exec(...[name, args, options]: Parameters<HiddenMembers['exec']>): Promise<Completed> {
    if (OPENS_OR_LEAVES.test(name)) this.examined = undefined;
    const sent = name === 'AUTHENTICATE' ? this.#withPassword(args) : args;
    return super.exec(name, NAMES_FOLDERS.test(name) ? sent.map(quoted) : sent, options);
  }

  /** Sends a command and returns the server's final response. */
  async execute(
    command: string,
    args: Argument[],
    untagged: Untagged = {},
    /**
     * `onEnd` is called before the next answer is read. With `isShared`, all running shared commands receive the responses.
     */
    { onEnd = () => {}, ...options }: CommandOptions & { onEnd?: () => void } = {},
  ): Promise<ImapResponse> {
    try {
      const completed = await this.exec(command, args, { untagged, ...options });
      onEnd();
      completed.next();
      const { response } = completed;
      // The library ignores this refusal if some messages are missing. That is right only for a fetch, which has
      // returned the others.
      if (response.command === 'NO' && !command.endsWith('FETCH')) {
        throw Object.assign(new Error('Command failed'), { response, responseStatus: 'NO' });
      }
      return response;
    } catch (error) {
      throw imapFailure(error instanceof Error ? await enhanceCommandError(error) : error);
    }
  }

  /** The user's own namespace. It doesn't change during a session. */
  async readNamespace(): Promise<Namespace> {
    this.#ownNamespace ??= await this.#askNamespace();
    return this.#ownNamespace;
  }

  async #askNamespace(): Promise<Namespace> {
    const answer = (await this.run('NAMESPACE')) as NamespaceAnswer | undefined;
    // If this stayed set, the library would add the prefix to every path that lacks it, even in shared namespaces.
    this.namespace = undefined;
    // If the server hasn't answered, the library gives no reason.
    if (!answer || (answer.error && !answer.status)) throw connectionLost();
    if (answer.error) {
      const failure = imapFailure({ responseStatus: answer.status, responseText: answer.text });
      // Some servers announce this command but don't support it.
      if (failure.refusal === 'request') return { prefix: '' };
      throw failure;
    }
    const { prefix = '', delimiter } = answer;
    return { prefix, ...(delimiter !== undefined && { delimiter: delimiter ?? '' }) };
  }

  /** Sends the password with the command, which most servers support. The library would wait for the server's request. */
  #withPassword(args: Argument[]): Argument[] {
    const [method] = args;
    const isPlain = typeof method === 'object' && 'value' in method && method.value === 'PLAIN';
    const isTaken = isPlain && this.#plainSignIn && this.capabilities.has('SASL-IR');
    return isTaken ? [...args, { ...atom(this.#plainSignIn), sensitive: true }] : args;
  }

  /** Yandex accepts tokens only through XOAUTH2, whatever it announces before the sign-in. */
  async #authenticateWithXoauth2(): Promise<void> {
    const announced = this.capabilities;
    const forced = new Map(announced).set('AUTH=XOAUTH2', true).set('SASL-IR', true);
    forced.delete('AUTH=OAUTHBEARER');
    this.capabilities = forced;
    try {
      await this.authenticate();
    } finally {
      if (this.capabilities === forced) this.capabilities = announced;
    }
  }
}

/** Quotes folder names. The library sends most of them unquoted, and Courier then refuses names with a "~". */
function quoted(name: Argument): Argument {
  const isBare = typeof name === 'object' && 'type' in name && name.type === 'ATOM';
  return isBare && /[^\w./-]/.test(name.value) ? name.value : name;
}

export function atom(value: string): Token {
  return { type: 'ATOM', value };
}

export function messageSet(uids: readonly number[]): Token {
  return { type: 'SEQUENCE', value: packMessageRange([...uids]) };
}

/** The text of a parsed attribute; undefined for NIL and lists. */
export function textOf(attribute: ImapAttribute | undefined): string | undefined {
  const value = attribute?.value;
  return value === undefined || value === null ? undefined : value.toString();
}
