import type { Socket } from 'node:net';
import type { Writable } from 'node:stream';
import { ImapFlow, type ImapFlowOptions, type ImapResponse } from 'imapflow';

import type { FetchedMessage } from '../imap-fetch.ts';

export type Token = {
  type: 'ATOM' | 'SEQUENCE';
  value: string;
  section?: Argument[];
  partial?: number[];
  /** Errors don't tell it. */
  sensitive?: true;
};
export type Argument = string | Token | Argument[];
export type Untagged = Record<string, (response: ImapResponse) => Promise<void>>;
export type OnRow = (row: FetchedMessage) => void;
export type CommandOptions = {
  isShared?: boolean;
  /** Takes what a server says about a letter in the usual way. All else comes as an untagged answer. */
  onRow?: OnRow;
};
export type Command = { tag: string; command: string; options: CommandOptions };
export type Line = { payload: Buffer; literals?: Buffer[] };
export type Completed = { response: ImapResponse; next: () => void };

/**
 * Members that the library keeps out of its types. This folder alone calls and overrides them, and nobody else imports the
 * library's inner files. The library's version is pinned, and `imap-library.test.ts` tells what an update has changed of them.
 */
export type HiddenMembers = {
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
export const Connection = ImapFlow as unknown as new (options: ImapFlowOptions) => ImapFlow & HiddenMembers;

export { parseStatusList } from 'imapflow/lib/commands/status-fields.js';
export { searchCompiler } from 'imapflow/lib/search-compiler.js';
export { specialUse } from 'imapflow/lib/special-use.js';
export {
  decodePath,
  encodePath,
  enhanceCommandError,
  formatMessageResponse,
  getStringList,
  hasCapability,
  mergeFetchRows,
  packMessageRange,
  parseBodystructure,
} from 'imapflow/lib/tools.js';
