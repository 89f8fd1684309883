import type { ImapFlowOptions } from 'imapflow';
import type { ImapSettings } from '../../service/server-settings.ts';
import { type Command, type Completed, Connection, type HiddenMembers, type Line } from './imap-library.ts';

/** Commands that may take long on a slow line. For all others, responses before the final one don't count as progress. */
const CARRIES_MUCH = /^(?:(?:UID )?(?:FETCH|SEARCH)|X?LIST|APPEND)$/;
export const OPENS_OR_LEAVES = /^(?:SELECT|EXAMINE|UNSELECT|CLOSE)$/;
/** Read-only commands, which can be sent before the previous one is answered. */
const IS_QUESTION = /^(?:(?:UID )?(?:FETCH|SEARCH)|SELECT|EXAMINE|UNSELECT|X?LIST|STATUS|ID|ENABLE)$/;
const LEAST_PROGRESS_BYTES = 64 * 1024;
const PIECE_BYTES = 64 * 1024;

/** Pipelines read-only commands, and closes the connection if an answer makes no progress. */
export class PipelinedConnection extends Connection {
  /** Set if this program has closed the connection, so that no letter is blamed for it. */
  isGivenUp = false;
  readonly #sentAhead = new Set<string>();
  readonly #earlyEnds = new Map<string, Line>();
  #sentBeforePause: ReadonlySet<string> = new Set();
  #answeredTag = '';
  readonly #limits: Pick<ImapSettings, 'progressTimeout' | 'socketTimeout'>;
  #uploadedBytes = 0;
  #runningCommands = 0;
  #progressWatch: NodeJS.Timeout | undefined;
  #isUploading = false;

  constructor(options: ImapFlowOptions, limits: Pick<ImapSettings, 'progressTimeout' | 'socketTimeout'>) {
    super(options);
    this.#limits = limits;
  }

  get isAsking(): boolean {
    return this.#runningCommands > 0;
  }

  override async handleResponse(line: Line): Promise<boolean> {
    const [tag = ''] = line.payload.toString('latin1', 0, 20).split(' ', 1);
    if (this.#sentAhead.has(tag)) {
      // The server has finished this command before an earlier one.
      this.#earlyEnds.set(tag, line);
      return true;
    }
    this.#answeredTag = tag;
    return super.handleResponse(line);
  }

  /** The library's own commands go through this method too. */
  override exec(...command: Parameters<HiddenMembers['exec']>): Promise<Completed> {
    this.#runningCommands += 1;
    if (this.socket) this.socket.setTimeout(this.#limits.socketTimeout);
    const completed = super.exec(...command);
    this.#sendAhead();
    if (this.#runningCommands === 1) this.#watchProgress();
    const end = () => {
      this.#runningCommands -= 1;
      // Restarts the time limit for the next command.
      this.#watchProgress();
      // Without a running command, the server may be silent.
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
      const hasProgress = CARRIES_MUCH.test(name) && transferred - before >= LEAST_PROGRESS_BYTES;
      if (hasProgress) return;
      this.isGivenUp = true;
      this.close();
    }, this.#limits.progressTimeout);
  }

  /** Called by the library when the command is next in the queue. */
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

  /**
   * Called by the library when a command is done. It discards unsent command parts, which may belong to a command
   * that was sent ahead, so they are restored.
   */
  override takeCurrentRequest(): unknown {
    const { commandParts } = this;
    const request = super.takeCurrentRequest();
    if (this.#sentAhead.size > 0) this.commandParts = commandParts;
    return request;
  }

  /**
   * Called by the library when a server refuses a command and asks for a pause. Commands already sent are refused
   * too, but must not lead to further pauses.
   */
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
      // The command fails when its turn comes.
      super.send(command).catch(() => this.#sentAhead.delete(command.tag));
    }
  }

  get #transferredBytes(): number {
    return this.stats().received + this.#uploadedBytes;
  }

  /** Sends large content in pieces, because the silence timeout covers one write and a whole letter can take minutes. */
  override write(chunk: string | Buffer): void {
    // The server has answered before the end of the letter. It would read the next command as part of the letter.
    if (this.#isUploading) this.close();
    else if (typeof chunk === 'string' || chunk.length <= PIECE_BYTES) super.write(chunk);
    // If this fails, the connection and its command fail too.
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
}

/**
 * Whether a command may be sent before the previous one is answered. A server may answer commands about the same
 * folder in any order.
 */
function canFollow(before: Command, { command, options }: Command): boolean {
  const isSeparate = [before.command, command].some((name) => OPENS_OR_LEAVES.test(name));
  const isShared = before.options.isShared && options.isShared;
  return IS_QUESTION.test(command) && (isSeparate || isShared === true || before.command === 'ID');
}
