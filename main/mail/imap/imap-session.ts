import { connect, type TLSSocket } from 'node:tls';
import {
  type ImapAttribute,
  ImapFlow,
  type ImapResponse,
  type ImapTransport,
  type NamespaceObject,
} from 'imapflow';
import { enhanceCommandError, hasCapability, packMessageRange } from 'imapflow/lib/tools.js';
import type { MailProviderKey } from '../../../shared/accounts/account.ts';
import type { ImapSettings } from '../mail-connection.ts';
import { MAX_MESSAGE_BYTES } from '../mail-limits.ts';
import type { Namespace } from './imap-client.ts';
import { imapFailure } from './imap-failure.ts';

export type Argument = string | { type: 'ATOM' | 'SEQUENCE'; value: string } | Argument[];
type Untagged = Record<string, (response: ImapResponse) => Promise<void>>;
type NamespaceAnswer = Partial<NamespaceObject> & { error?: boolean; status?: string; text?: string };
type Completed = { response: ImapResponse; next: () => void };

/**
 * The library's connection with a start of our own. The library asks every server half a dozen questions
 * before the first real command. A connection that serves one click can't afford that, and hardly uses the answers.
 */
export class ImapSession extends ImapFlow {
  // Members that the library keeps out of its types. Its exact version is pinned.
  declare run: (command: string, ...args: unknown[]) => Promise<unknown>;
  declare exec: (command: string, args: Argument[], options: { untagged: Untagged }) => Promise<Completed>;
  declare authenticate: () => Promise<boolean>;
  declare folders: Map<string, { path: string }>;
  readonly #alwaysXoauth2: boolean;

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
      maxLineLength: 1_000_000,
      maxResponseSize: 2 * MAX_MESSAGE_BYTES,
    });
    this.#alwaysXoauth2 = provider === 'yandex' && 'accessToken' in settings.auth;
    // The next command fails with it. Without a listener it would end the program.
    this.on('error', () => {});
  }

  /** Called by the library once the server has greeted. */
  async startSession(): Promise<void> {
    await this.run('CAPABILITY');
    if (this.#alwaysXoauth2) await this.#authenticateWithXoauth2();
    else await this.authenticate();
    // Some servers let nobody open a folder before the program has named itself.
    if (this.capabilities.has('ID')) await this.run('ID', this.clientInfo);
    // A server may speak both revisions and offer an exact move only in the newer one.
    if (!this.canMoveExactly && this.capabilities.has('IMAP4rev2')) await this.run('ENABLE', ['IMAP4rev2']);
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

  /** Sends one command and answers the server's final line. */
  async execute(command: string, args: Argument[], untagged: Untagged = {}): Promise<ImapResponse> {
    try {
      const completed = await this.exec(command, args, { untagged });
      completed.next();
      return completed.response;
    } catch (error) {
      throw imapFailure(error instanceof Error ? await enhanceCommandError(error) : error);
    }
  }

  /** The user's own namespace. Asked for only where folders are changed. */
  async readNamespace(): Promise<Namespace> {
    const answer = (await this.run('NAMESPACE')) as NamespaceAnswer;
    // Left in place, it would go before every path that lacks the prefix, also one in a shared namespace.
    this.namespace = undefined;
    if (answer.error) throw imapFailure({ responseStatus: answer.status, responseText: answer.text });
    const { prefix = '', delimiter } = answer;
    return { prefix, ...(delimiter !== undefined && { delimiter: delimiter ?? '' }) };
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

/** The last TLS session of each server. It spares the next connection the exchange of certificates. */
const tlsSessions = new Map<string, Buffer>();

const tlsTransport: ImapTransport = {
  connect({ host, port, servername, tls }, onConnect) {
    const server = `${host}:${port}`;
    const session = tlsSessions.get(server);
    const socket: TLSSocket = connect({
      ...tls,
      host,
      port,
      ...(servername && { servername }),
      ...(session && { session }),
    });
    socket.once('secureConnect', onConnect);
    socket.on('session', (offered) => {
      if (socket.authorized) tlsSessions.set(server, offered);
    });
    return socket;
  },
};

export function atom(value: string): { type: 'ATOM'; value: string } {
  return { type: 'ATOM', value };
}

export function messageSet(uids: readonly number[]): { type: 'SEQUENCE'; value: string } {
  return { type: 'SEQUENCE', value: packMessageRange([...uids]) };
}

/** A text of a parsed answer; undefined for NIL and for a list. */
export function textOf(attribute: ImapAttribute | undefined): string | undefined {
  const value = attribute?.value;
  return value === undefined || value === null ? undefined : value.toString();
}
