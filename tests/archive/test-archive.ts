import { existsSync } from 'node:fs';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { createMailArchive } from '../../main/archive/store/create-mail-archive.ts';
import type { MailArchive } from '../../main/archive/store/mail-archive.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { createSecretsInMemory } from '../secrets-in-memory.ts';

type Options = Partial<Omit<Parameters<typeof createMailArchive>[0], 'directory'>>;

export type TestArchive = AsyncDisposable & {
  archive: MailArchive;
  directory: string;
  /** Closes the archive and opens it again, as a new start of the program does. */
  reopen(): Promise<MailArchive>;
  /** The paths of all message files. */
  messageFiles(): Promise<string[]>;
};

/** Opens an archive in a folder of its own, which is deleted at the end. */
export async function openTestArchive(options: Options = {}): Promise<TestArchive> {
  const directory = await mkdtemp(join(tmpdir(), 'velmora-archive-'));
  const secrets = createSecretsInMemory();
  const open = () => createMailArchive({ directory, secrets, ...options });
  const test = {
    archive: open(),
    directory,
    async reopen() {
      await test.archive.close();
      test.archive = open();
      return test.archive;
    },
    async messageFiles() {
      const blobs = join(directory, 'blobs');
      // The folder doesn't exist before the first message.
      if (!existsSync(blobs)) return [];
      const entries = await readdir(blobs, { recursive: true, withFileTypes: true });
      return entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
    },
    async [Symbol.asyncDispose]() {
      await test.archive.close();
      for (const ending of ['', '.damaged']) await rm(directory + ending, { recursive: true, force: true });
    },
  };
  return test;
}

/** Stores a letter at the position given by its summary. */
export function putLetter(
  archive: Pick<MailArchive, 'put'>,
  summary: MessageSummary,
  letter: string | Buffer = `Subject: ${summary.subject}\r\n\r\nЗдравствуйте!\r\n`,
): Promise<boolean> {
  return archive.put(summary, summary, Readable.from([Buffer.from(letter)]), {
    expectedSize: Buffer.byteLength(letter),
  });
}

/** Every second letter of a row is small. */
export const letterSize = (uid: number): number => (uid % 2) * 100_000 + uid;
