import type { Socket } from 'node:net';
import type { Writable } from 'node:stream';
import {
  type ImapAttribute,
  ImapFlow,
  type ImapFlowOptions,
  type ImapResponse,
  type NamespaceObject,
} from 'imapflow';
import { enhanceCommandError, hasCapability, packMessageRange } from 'imapflow/lib/tools.js';
import type { MailProviderKey } from '../../../shared/accounts/account.ts';
import type { ImapSettings } from '../mail-connection.ts';
import { MAX_MESSAGE_BYTES } from '../mail-limits.ts';
import { AnswerLimits, MAX_NUMBERS_BYTES } from './answer-limits.ts';
import type { Namespace, OpenMailbox } from './imap-client.ts';
import { connectionLost, imapFailure } from './imap-failure.ts';
import type { FetchedMessage } from './imap-fetch.ts';
import { withoutForbiddenMarks } from './message-marks.ts';
import { tlsTransport } from './tls-transport.ts';
import { readUsualRow } from './usual-row.ts';

type Token = {
  type: 'ATOM' | 'SEQUENCE';
  value: string;
  section?: Argument[];
  partial?: number[];
  /** Errors don't tell it. */
  sensitive?: true;
};
export type Argument = string | Token | Argument[];
type Untagged = Record<string, (response: ImapResponse) => Promise<void>>;
type NamespaceAnswer = Partial<NamespaceObject> & { error?: boolean; status?: string; text?: string };
type OnRow = (row: FetchedMessage) => void;
type CommandOptions = {
  isShared?: boolean;
  /** Takes what a server says about a letter in the usual way. All else comes as an untagged answer. */
  onRow?: OnRow;
};
type Command = { tag: string; command: string; options: CommandOptions };
type Line = { payload: Buffer; literals?: Buffer[] };
type Completed = { response: ImapResponse; next: () => void };

/** Members that the library keeps out of its types. Its exact version is pinned. */
type HiddenMembers = {
  run(command: string, ...args: unknown[]): Promise<unknown>;
  exec(
    command: string,
    args: Argument[],
    options: CommandOptions & { untagged: Untagged },
  ): Promise<Completed>;
  write(chunk: string | Buffer): void;
  writeSocket: Writable;
  /** Gone once the connection is closed. */
  socket?: Socket | false | null;
  authenticate(): Promise<boolean>;
  handleResponse(line: Line): Promise<boolean>;
  send(command: Command): Promise<void>;
  takeCurrentRequest(): unknown;
  throttleWait(delay: number): Promise<boolean>;
  requestQueue: Command[];
  currentRequest: (Command & { sent?: boolean }) | false;
  /** What the server has yet to ask for of the command that was sent last. */
  commandParts: unknown[];
  folders: Map<string, { path: string }>;
};
const Connection = ImapFlow as unknown as new (options: ImapFlowOptions) => ImapFlow & HiddenMembers;

/** Commands that may take long on a slow line. In all others whatever the server says before its answer is no progress. */
const CARRIES_MUCH = /^(?:(?:UID )?(?:FETCH|SEARCH)|X?LIST|APPEND)$/;
const OPENS_OR_LEAVES = /^(?:SELECT|EXAMINE|UNSELECT|CLOSE)$/;
const NAMES_FOLDERS = /^(?:SELECT|EXAMINE|CREATE|DELETE|RENAME|APPEND)$/;
/** Questions that change nothing may be sent before the last one is answered. */
const IS_QUESTION = /^(?:(?:UID )?(?:FETCH|SEARCH)|SELECT|EXAMINE|UNSELECT|X?LIST|STATUS|ID|ENABLE)$/;
const LEAST_PROGRESS_BYTES = 64 * 1024;
const PIECE_BYTES = 64 * 1024;

/**
 * The library's connection with a start of our own. The library asks every server half a dozen questions
 * before the first real command. A connection that serves one click can't afford that, and hardly uses the answers.
 */
export class ImapSession extends Connection {
  readonly limits = new AnswerLimits();
  /** Closed from here, so that no letter is to blame for its end. */
  isGivenUp = false;
  /** The folder that the last question was about, where views have opened it. */
  examined: { path: string; mailbox: Promise<OpenMailbox> } | undefined;
  /** Those who wait for parts of letters in some folder. */
  readonly partReaders = new Map<OnRow, unknown>();
  readonly #sentAhead = new Set<string>();
  readonly #earlyEnds = new Map<string, Line>();
  #sentBeforePause: ReadonlySet<string> = new Set();
  #answeredTag = '';
  readonly #alwaysXoauth2: boolean;
  readonly #plainSignIn: string | undefined;
  readonly #progressTimeout: number;
  readonly #silenceTimeout: number;
  #uploadedBytes = 0;
  #runningCommands = 0;
  #progressWatch: NodeJS.Timeout | undefined;
  #isUploading = false;

  constructor(settings: ImapSettings, provider: MailProviderKey) {
    super({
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
    });
    this.#progressTimeout = settings.progressTimeout;
    this.#silenceTimeout = settings.socketTimeout;
    this.#alwaysXoauth2 = provider === 'yandex' && 'accessToken' in settings.auth;
    const { auth } = settings;
    if ('pass' in auth) this.#plainSignIn = Buffer.from(`\0${auth.user}\0${auth.pass}`).toString('base64');
    // The next command fails with it. Without a listener it would end the program.
    this.on('error', () => {});
  }

  override async handleResponse(line: Line): Promise<boolean> {
    if (this.limits.isPassedOver(line.payload)) return true;
    const [tag = ''] = line.payload.toString('latin1', 0, 20).split(' ', 1);
    if (this.#sentAhead.has(tag)) {
      // The server is done with it before the one that was sent first.
      this.#earlyEnds.set(tag, line);
      return true;
    }
    this.#answeredTag = tag;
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
    return this.usable && this.#runningCommands === 0;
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
    this.#runningCommands += 1;
    if (this.socket) this.socket.setTimeout(this.#silenceTimeout);
    if (OPENS_OR_LEAVES.test(name)) this.examined = undefined;
    const sent = name === 'AUTHENTICATE' ? this.#withPassword(args) : args;
    const completed = super.exec(name, NAMES_FOLDERS.test(name) ? sent.map(quoted) : sent, options);
    this.#sendAhead();
    if (this.#runningCommands === 1) this.#watchProgress();
    const end = () => {
      this.#runningCommands -= 1;
      // The next one has all its time before it.
      this.#watchProgress();
      // A server that isn't asked may be silent.
      if (this.#runningCommands === 0 && this.socket) this.socket.setTimeout(0);
    };
    completed.then(end, end);
    return completed;
  }

  #watchProgress(): void {
    clearInterval(this.#progressWatch);
    if (this.#runningCommands === 0) return;
    let transferred = this.#transferredBytes;
    this.#progressWatch = setInterval(() => {
      const before = transferred;
      transferred = this.#transferredBytes;
      const name = this.currentRequest ? this.currentRequest.command : '';
      const getsOn = CARRIES_MUCH.test(name) && transferred - before >= LEAST_PROGRESS_BYTES;
      if (getsOn) return;
      this.isGivenUp = true;
      this.close();
    }, this.#progressTimeout);
  }

  /** Called by the library when it is the command's turn. */
  override async send(command: Command): Promise<void> {
    const { tag } = command;
    const wasSent = this.#sentAhead.delete(tag);
    if (!wasSent) await super.send(command);
    else if (this.currentRequest) this.currentRequest.sent = true;
    this.#sendAhead();
    const end = this.#earlyEnds.get(tag);
    this.#earlyEnds.delete(tag);
    if (end) await this.handleResponse(end);
  }

  /** Called by the library when a command is done. It forgets what the server has yet to ask for, also of one sent ahead. */
  override takeCurrentRequest(): unknown {
    const { commandParts } = this;
    const request = super.takeCurrentRequest();
    if (this.#sentAhead.size > 0) this.commandParts = commandParts;
    return request;
  }

  /** Called by the library when a server refuses because it wants a pause. It refuses all that is on its way to it. */
  override async throttleWait(delay: number): Promise<boolean> {
    if (this.#sentBeforePause.has(this.#answeredTag)) return false;
    this.#sentBeforePause = new Set(this.#sentAhead);
    return super.throttleWait(delay);
  }

  #sendAhead(): void {
    let before = this.currentRequest;
    for (const command of this.requestQueue) {
      const isWriting = this.#isUploading || this.commandParts.length > 0;
      if (isWriting || !before || !canFollow(before, command)) return;
      before = command;
      if (this.#sentAhead.has(command.tag)) continue;
      this.#sentAhead.add(command.tag);
      // It fails in its turn.
      super.send(command).catch(() => this.#sentAhead.delete(command.tag));
    }
  }

  get #transferredBytes(): number {
    return this.stats().received + this.#uploadedBytes;
  }

  /** A server counts as silent while one piece is on its way to it. A whole letter can take minutes. */
  override write(chunk: string | Buffer): void {
    // The server has answered before it had the letter. It would take a command for a part of it.
    if (this.#isUploading) this.close();
    else if (typeof chunk === 'string' || chunk.length <= PIECE_BYTES) super.write(chunk);
    // When it fails, the connection is gone, and so is the command.
    else this.#upload(chunk).catch(() => {});
  }

  async #upload(content: Buffer): Promise<void> {
    this.#isUploading = true;
    let rest = content;
    while (rest.length > PIECE_BYTES) {
      const piece = rest.subarray(0, PIECE_BYTES);
      await new Promise<void>((resolve, reject) => {
        this.writeSocket.write(piece, (error) => (error ? reject(error) : resolve()));
      });
      this.#uploadedBytes += piece.length;
      rest = rest.subarray(PIECE_BYTES);
    }
    this.#isUploading = false;
    super.write(rest);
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

  /** The user's own namespace. Asked for only where folders are changed. */
  async readNamespace(): Promise<Namespace> {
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

/** A server may answer in any order what it is asked about one folder. */
function canFollow(before: Command, { command, options }: Command): boolean {
  const isSeparate = [before.command, command].some((name) => OPENS_OR_LEAVES.test(name));
  const isShared = before.options.isShared && options.isShared;
  return IS_QUESTION.test(command) && (isSeparate || isShared === true || before.command === 'ID');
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
