import type { ImapAttribute, ImapResponse, NamespaceObject } from 'imapflow';
import type { MailProviderKey } from '../../../../shared/accounts/account.ts';
import type { ImapSettings } from '../../mail-connection.ts';
import { MAX_MESSAGE_BYTES } from '../../mail-limits.ts';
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
 * The library's connection with a start of our own. The library asks every server half a dozen questions
 * before the first real command. A connection that serves one click can't afford that, and hardly uses the answers.
 */
export class ImapSession extends PipelinedConnection {
  readonly limits = new AnswerLimits();
  /** The folder that the last question was about, where views have opened it. */
  examined: { path: string; mailbox: Promise<OpenMailbox> } | undefined;
  /** Those who wait for parts of letters in some folder. */
  readonly partReaders = new Map<OnRow, unknown>();
  readonly #alwaysXoauth2: boolean;
  readonly #plainSignIn: string | undefined;
  #ownNamespace: Namespace | undefined;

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
    // The next command fails with it. Without a listener it would end the program.
    this.on('error', () => {});
  }

  override async handleResponse(line: Line): Promise<boolean> {
    if (this.limits.isPassedOver(line.payload, line.literals)) return true;
    const onRow = this.currentRequest ? this.currentRequest.options.onRow : undefined;
    const row = onRow && readUsualRow(line.payload, line.literals);
    if (row) {
      onRow(row);
      return true;
    }
    return super.handleResponse({ ...line, payload: withoutForbiddenMarks(line.payload) });
  }

  /** Called by the library once the server has greeted. */
  async startSession(): Promise<void> {
    await this.run('CAPABILITY');
    if (this.#alwaysXoauth2) await this.#authenticateWithXoauth2();
    else await this.authenticate();
    // A server may speak both revisions and offer an exact move only in the newer one.
    const wanted = !this.canMoveExactly && this.capabilities.has('IMAP4rev2') ? ['IMAP4rev2'] : [];
    // With it a server tells whether anything in a folder has changed.
    if (this.capabilities.has('CONDSTORE')) wanted.push('CONDSTORE');
    const isTold = Promise.all([
      // Some servers let nobody open a folder before the program has named itself.
      this.capabilities.has('ID') && this.run('ID', this.clientInfo),
      wanted.length > 0 && this.run('ENABLE', wanted),
    ]);
    // The newer revision writes the names of folders in another way. All else can be asked for at once.
    if (wanted.includes('IMAP4rev2')) await isTold;
    // The next command fails with it.
    else isTold.catch(() => {});
    // With it the library counts seconds where a search names whole days.
    this.capabilities.delete('WITHIN');
    this.usable = true;
  }

  get canMove(): boolean {
    return hasCapability(this, 'MOVE');
  }
  get canMoveExactly(): boolean {
    return this.canMove || hasCapability(this, 'UIDPLUS');
  }
  /** Without being asked for them. */
  get canSendLiterals(): boolean {
    return this.capabilities.has('LITERAL+') || hasCapability(this, 'LITERAL-');
  }

  /** Signed in, with nothing under way. */
  get isIdle(): boolean {
    return this.usable && !this.isAsking;
  }

  select(path: string, readOnly: boolean) {
    // The library lists a folder that it doesn't know before it opens it.
    this.folders.set(path, { path });
    return this.mailboxOpen(path, { readOnly });
  }

  /** Removes nothing from the folder. False when it is still open. */
  async leaveFolder(): Promise<boolean> {
    const { mailbox } = this;
    if (!mailbox && !this.examined) return true;
    if (!mailbox) {
      // What was opened for reading only loses nothing.
      await this.execute(hasCapability(this, 'UNSELECT') ? 'UNSELECT' : 'CLOSE', []);
      return true;
    }
    // Without UNSELECT there is only CLOSE, which removes messages unless the folder was opened for reading.
    if (!hasCapability(this, 'UNSELECT') && !mailbox.readOnly) {
      const reopened = await this.mailboxOpen(mailbox.path, { readOnly: true }).catch(() => undefined);
      if (!reopened?.readOnly) return false;
    }
    await this.run('CLOSE', { unselect: true });
    return !this.mailbox;
  }

  /** The library's own commands pass here, too. */
  override exec(...[name, args, options]: Parameters<HiddenMembers['exec']>): Promise<Completed> {
    if (OPENS_OR_LEAVES.test(name)) this.examined = undefined;
    const sent = name === 'AUTHENTICATE' ? this.#withPassword(args) : args;
    return super.exec(name, NAMES_FOLDERS.test(name) ? sent.map(quoted) : sent, options);
  }

  /** Sends one command and answers the server's final line. */
  async execute(
    command: string,
    args: Argument[],
    untagged: Untagged = {},
    /** `onEnd` is called before anything of the next answer is read. A shared answer is read by all who share it. */
    { onEnd = () => {}, ...options }: CommandOptions & { onEnd?: () => void } = {},
  ): Promise<ImapResponse> {
    try {
      const completed = await this.exec(command, args, { untagged, ...options });
      onEnd();
      completed.next();
      const { response } = completed;
      // The library passes over this refusal when some messages are gone. Only a fetch has answered for the others.
      if (response.command === 'NO' && !command.endsWith('FETCH')) {
        throw Object.assign(new Error('Command failed'), { response, responseStatus: 'NO' });
      }
      return response;
    } catch (error) {
      throw imapFailure(error instanceof Error ? await enhanceCommandError(error) : error);
    }
  }

  /** The user's own namespace, which no server changes during a session. */
  async readNamespace(): Promise<Namespace> {
    this.#ownNamespace ??= await this.#askNamespace();
    return this.#ownNamespace;
  }

  async #askNamespace(): Promise<Namespace> {
    const answer = (await this.run('NAMESPACE')) as NamespaceAnswer | undefined;
    // Left in place, it would go before every path that lacks the prefix, also one in a shared namespace.
    this.namespace = undefined;
    // Without an answer of the server the library tells no reason.
    if (!answer || (answer.error && !answer.status)) throw connectionLost();
    if (answer.error) {
      const failure = imapFailure({ responseStatus: answer.status, responseText: answer.text });
      // Some servers announce the question and then don't understand it.
      if (failure.refused && !failure.authenticationFailed) return { prefix: '' };
      throw failure;
    }
    const { prefix = '', delimiter } = answer;
    return { prefix, ...(delimiter !== undefined && { delimiter: delimiter ?? '' }) };
  }

  /** The library waits until the server asks for the password. Most servers take it at once. */
  #withPassword(args: Argument[]): Argument[] {
    const [method] = args;
    const isPlain = typeof method === 'object' && 'value' in method && method.value === 'PLAIN';
    const isTaken = isPlain && this.#plainSignIn && this.capabilities.has('SASL-IR');
    return isTaken ? [...args, { ...atom(this.#plainSignIn), sensitive: true }] : args;
  }

  /** Yandex takes a token only this way, whatever it announces before the sign-in. */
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

/** The library sends most names bare. Courier refuses one with a "~" then. */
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

/** A text of a parsed answer; undefined for NIL and for a list. */
export function textOf(attribute: ImapAttribute | undefined): string | undefined {
  const value = attribute?.value;
  return value === undefined || value === null ? undefined : value.toString();
}
