import type { Socket } from 'node:net';
import type { Writable } from 'node:stream';
import { ImapFlow, type ImapFlowOptions, type ImapResponse } from 'imapflow';

import type { FetchedMessage } from '../imap-client.ts';

export type Token = {
  type: 'ATOM' | 'SEQUENCE';
  value: string;
  section?: Argument[];
  partial?: number[];
  /** Left out of error messages. */
  sensitive?: true;
};
export type Argument = string | Token | Argument[];
export type Untagged = Record<string, (response: ImapResponse) => Promise<void>>;
export type OnRow = (row: FetchedMessage) => void;
export type CommandOptions = {
  isShared?: boolean;
  /** Receives message data in the common format. Everything else is handled as an untagged response. */
  onRow?: OnRow;
};
export type Command = { tag: string; command: string; options: CommandOptions };
export type Line = { payload: Buffer; literals?: Buffer[] };
export type Completed = { response: ImapResponse; next: () => void };

/**
 * Members that the library's types leave out. Only this folder calls or overrides them, and no other code imports the
 * library's internal files. The library's version is pinned, and `imap-library.test.ts` shows what an update changes
 * in them.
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
  /** Absent after the connection has closed. */
  socket?: Socket | false | null;
  authenticate(): Promise<boolean>;
  handleResponse(line: Line): Promise<boolean>;
  send(command: Command): Promise<void>;
  takeCurrentRequest(): unknown;
  throttleWait(delay: number): Promise<boolean>;
  requestQueue: Command[];
  currentRequest: (Command & { sent?: boolean }) | false;
  /** Parts of the last command that are sent only when the server asks for them. */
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
