import type { MailProviderKey } from '../../../shared/accounts/presets.ts';
import type { ImapSettings } from '../service/server-settings.ts';
import type { OpenMailbox } from './imap-client.ts';
import { confirmed, ImapFailure, isFolderReplaced, mapped } from './imap-failure.ts';
import { ImapSession } from './library/imap-session.ts';

/** Limited, because servers count sign-ins. */
const MAX_RECONNECTIONS = 3;

type OpenFolder = { path: string; readOnly: boolean; uidValidity: string };

/** Reconnects when a server closes the connection because of a single letter or folder. */
export class ImapConnection {
  /** The open session, or the last one. */
  session: ImapSession;
  readonly #connect: () => ImapSession;
  #isClosed = false;
  #folder: OpenFolder | undefined;
  #reopening: Promise<void> | undefined;
  #reconnections = 0;
  /** Whether the session was used before and then released. */
  #wasLeft = false;

  constructor(settings: ImapSettings, provider: MailProviderKey) {
    this.#connect = () => new ImapSession(settings, provider);
    this.session = this.#connect();
  }

  get mailbox(): OpenMailbox | undefined {
    const { mailbox } = this.session;
    if (!mailbox) return undefined;
    // The library's types promise these values, but a server may omit them.
    const { path, exists = 0, uidNext, uidValidity, ...known }: Partial<typeof mailbox> = mailbox;
    const highestModseq = known.noModseq ? undefined : known.highestModseq;
    return {
      path: path ?? '',
      exists,
      uidValidity: String(uidValidity ?? ''),
      ...(uidNext && { uidNext }),
      ...(highestModseq && { highestModseq: String(highestModseq) }),
    };
  }

  async open(): Promise<void> {
    await mapped(this.session.connect());
  }

  close(): void {
    this.#isClosed = true;
    this.session.isGivenUp = true;
    this.session.close();
  }

  /**
   * Closes the open folder before the connection is reused: some servers report outdated counts for an open folder
   * and refuse to delete it. Returns false if the connection can't be reused.
   */
  async leaveFolder(): Promise<boolean> {
    this.#folder = undefined;
    this.#reconnections = 0;
    this.#wasLeft = true;
    const { session } = this;
    return !this.#isClosed && (await session.isIdle()) && session.leaveFolder();
  }

  async openFolder(path: string, readOnly: boolean): Promise<OpenMailbox> {
    this.#folder = undefined;
    // A server may close the connection because of one folder, but still serve the next.
    if (!this.session.usable && !this.#isClosed && this.#reconnections < MAX_RECONNECTIONS) {
      this.#reconnections += 1;
      await this.#openAnew();
    }
    try {
      await this.#select(path, readOnly);
    } catch (error) {
      if (!this.#wasLeft || this.#isClosed || !isFolderReplaced(error)) throw error;
      this.session.close();
      await this.#openAnew();
      await this.#select(path, readOnly);
    }
    const { mailbox } = this;
    if (!mailbox) throw new ImapFailure('Почтовый сервер не открыл папку.', {});
    this.#folder = { path, readOnly, uidValidity: mailbox.uidValidity };
    return mailbox;
  }

  async #select(path: string, readOnly: boolean): Promise<void> {
    await confirmed(this.session.select(path, readOnly));
  }

  /** Returns a session with the folder open, and reconnects if the server has closed it. */
  async sessionInFolder(): Promise<ImapSession> {
    if (!this.session.usable && !this.#isClosed && this.#folder) {
      this.#reopening ??= this.#reopen(this.#folder).finally(() => {
        this.#reopening = undefined;
      });
    }
    await this.#reopening;
    return this.session;
  }

  async #reopen({ path, readOnly, uidValidity }: OpenFolder): Promise<void> {
    await this.#openAnew();
    // The UIDs may now refer to other letters.
    if ((await this.openFolder(path, readOnly)).uidValidity !== uidValidity) this.close();
  }

  async #openAnew(): Promise<void> {
    this.session = this.#connect();
    this.#wasLeft = false;
    await this.open();
  }
}
