/*
 * Sets up the surroundings of a simulated letter writer: a sync service, mail servers and
 * computers that share one quick clock with a fixed start. `createWorld` registers two people,
 * connects two mailboxes to the first of them, and hands out computers through `buyComputer`. A
 * run must finish with `end`, which kills their programs and gives back the real timers.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import { createMailService } from '../../main/mail/service/mail-service.ts';
import { deriveSyncCredentials } from '../../main/sync/session/sync-password.ts';
import { connectMailbox } from '../sync-service/connections.ts';
import { keyState } from '../sync-service/data-key.ts';
import { createSyncService } from '../sync-service/sync-service.ts';
import { testAccount } from '../test-account.ts';
import { type Computer, createComputer, EMAIL, MAILBOXES, type Mailbox, PASSWORD } from './computer.ts';
import { type ArrivedLetter, createMailServers } from './mail-servers.ts';
import { startQuickTime } from './quick-time.ts';
import { contentOf } from './version.ts';

/** Another person, who sometimes borrows the computer. */
export const FRIEND = 'vera@example.org';
export const VAULT_KEY = Buffer.alloc(32, 7).toString('base64url');

/**
 * Made once when the module loads, so all worlds of a process share these files. The removal is
 * synchronous because an exit handler can't wait for a promise.
 */
const folder = mkdtempSync(join(tmpdir(), 'letters-'));
process.on('exit', () => rmSync(folder, { recursive: true }));
/** The paths of files that can be attached. */
export const FILES = ['смета.txt', 'фото.txt'].map((name) => {
  const path = join(folder, name);
  // The second name starts with `фото`, so `contentOf` pads it to 1,000,001 characters, while the
  // first file stays one short line.
  writeFileSync(path, contentOf(name));
  return path;
});

/** Creates everything around a person who writes letters: the sync service, the mail servers and any number of computers. */
export async function createWorld(receive: (letter: ArrivedLetter) => void) {
  const time = startQuickTime('2026-10-05T10:00:00Z');
  const service = createSyncService();
  const servers = createMailServers(receive);
  service.mail.mail = createMailService(servers.reachedThrough(time.during));
  for (const email of [EMAIL, FRIEND]) {
    // The service receives the credential derived from email, password and its own origin, not the
    // typed password.
    const { password } = await deriveSyncCredentials(email, PASSWORD, service.origin);
    keyState(service.addUser({ email, credential: password })).managed = VAULT_KEY;
  }
  const user = service.user(EMAIL);
  const connect = (mailbox: Mailbox) => {
    const email = MAILBOXES[mailbox];
    const login = testAccount({ email, password: 'x' }, { host: 'mail.example.org', port: 993 });
    connectMailbox(user, { provider: 'custom', email }, login);
  };
  connect('S');
  connect('T');
  const computers: Computer[] = [];
  return {
    time,
    service,
    servers,
    user,
    connect,
    buyComputer(name: string): Computer {
      const computer = createComputer(name, { service, servers, time, vaultKey: VAULT_KEY });
      computers.push(computer);
      return computer;
    },
    /** Otherwise the programs would continue during the next run. */
    end() {
      // Covers only computers made by `buyComputer`, which is why it records each one.
      for (const computer of computers) computer.program().kill();
      vi.useRealTimers();
    },
  };
}
export type World = Awaited<ReturnType<typeof createWorld>>;
