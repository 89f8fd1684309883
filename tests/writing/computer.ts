/*
 * Simulates one computer on which letters are written, with its profile, its attachment files and
 * a program that can be killed and started again. Requests to the sync service go through
 * `fetchImpl`, which picks a play from `line` to decide what happens to each of them. Profile,
 * files, disk and line live outside `start`, so a new program finds what the old one left. A
 * backup copies the profile and the files, and restoring puts both back before a new program
 * starts.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { validateAccount } from '../../main/accounts/mail-account.ts';
import { createDraftStorage } from '../../main/compose/shared-drafts/draft-storage.ts';
import { createKeepLetters } from '../../main/compose/shared-drafts/keep-letters.ts';
import { createConnectedOperations } from '../../main/connected/connected-operations.ts';
import { createGatewayMail } from '../../main/connected/gateway-mail.ts';
import { createMailService } from '../../main/mail/service/mail-service.ts';
import { createMailboxRoutes } from '../../main/mailbox/mailbox-route.ts';
import { membersOf, type ProfileDocument } from '../../main/profile/profile-document.ts';
import { createWriting } from '../../main/writing.ts';
import { untilAborted } from '../../shared/until-aborted.ts';
import { createProfileInMemory } from '../profile-in-memory.ts';
import { lost, type Play, refused, unreachable } from '../stand-ins/plays.ts';
import { startSyncServices } from '../sync-computer.ts';
import { mailConnections } from '../sync-service/connections.ts';
import type { SyncService } from '../sync-service/sync-service.ts';
import { type FullFor, never, startKillable } from './killable.ts';
import type { MailServers } from './mail-servers.ts';
import type { QuickTime } from './quick-time.ts';

export const EMAIL = 'anna@example.org';
export const PASSWORD = 'очень длинный пароль';
/** Two mailboxes connected for all devices, and one whose password each computer has. */
export const MAILBOXES = { S: 'anna@example.org', T: 'team@example.org', O: 'anna@mail.ru' };
/**
 * The keys double as the account ids in the profile.
 */
export type Mailbox = keyof typeof MAILBOXES;

export type Backup = { document: ProfileDocument; files: ReadonlyMap<string, Buffer> };

/** The attachment of every forwarded letter. */
const FORWARDED = { filename: 'план.txt', contentType: 'text/plain', size: 4, contentBase64: btoa('plan') };

/** Longer than the program lets a user wait who has typed something. */
const SLOW_MS = 5_000;

/** The possible results of a request to the sync service. */
const LINE = {
  // A play receives `answer`, which lets the service handle the request. Plays that call it first,
  // such as `slow` and 'done in silence', leave the request carried out there although the program
  // hears late or nothing.
  fine: (answer) => answer(),
  lost,
  unreached: unreachable(),
  failing: refused(502),
  'not there': refused(404),
  full: refused(413, { error: 'draft_quota_exceeded' }),
  'not valid': refused(400, { error: 'draft_invalid_request' }),
  forbidden: refused(403),
  busy: refused(429),
  conflicting: refused(409, { error: 'draft_conflict' }),
  // The service has already acted before the wait begins, so a program that gives up meanwhile may
  // have its change stored all the same.
  async slow(answer) {
    const reply = await answer();
    await wait(SLOW_MS);
    return reply;
  },
  /** Returns empty lists once. */
  async forgetful(answer) {
    // Reading the body uses it up, so a JSON reply has to be built anew. Failed replies and other
    // content pass through untouched, and a list is emptied only if the reply had one.
    const reply = await answer();
    const isList = reply.ok && reply.headers.get('content-type')?.includes('json');
    if (!isList) return reply;
    const told = (await reply.json()) as object;
    return Response.json({
      ...told,
      ...('drafts' in told && { drafts: [] }),
      ...('schedules' in told && { schedules: [] }),
    });
  },
  silent: never,
  'done in silence': (answer) => answer().then(never),
} satisfies Record<string, Play>;
export type Line = keyof typeof LINE;
export const LINES = Object.keys(LINE) as Line[];

type Surroundings = { service: SyncService; servers: MailServers; time: QuickTime; vaultKey: string };

/**
 * One of the computers of a person who writes letters. Its program can be killed whenever it waits for its profile,
 * its files, the network or the mail server. Then nothing that it had begun continues, and the next start finds what
 * was written.
 */
export function createComputer(name: string, { service, servers, time, vaultKey }: Surroundings) {
  const user = service.user(EMAIL);
  const { token } = service.openSession(user, name);
  // Finds the service's connection for each address and skips mailboxes without one. `O` has to be
  // among the skipped, since it is added separately below and would otherwise appear twice.
  const connected = Object.entries(MAILBOXES).flatMap(([id, email]) => {
    const connection = [...mailConnections(user).values()].find((one) => one.email === email);
    const { revision = 0 } = connection ?? {};
    const cloudConnection = { id: connection?.id, ownerId: user.id, status: 'connected', revision };
    return connection ? validateAccount({ id, provider: 'custom', email, cloudConnection }) : [];
  });
  // This account has its own password and no `cloudConnection`.
  const own = validateAccount({ id: 'O', provider: 'mailru', email: MAILBOXES.O, password: 'x' });
  const profile = createProfileInMemory({
    accounts: [...connected, own],
    sync: {
      email: EMAIL,
      token,
      userId: user.id,
      serverUrl: service.origin,
      vaultKey,
      credentialVersion: 2,
      managedDataKeys: true,
      managedDataKey: true,
    },
  });
  /** The results of the next requests, one by one, and of all later ones. */
  const line = { next: [] as Line[], later: 'fine' as Line };
  /** The contents of the draft attachments on the disk. */
  const files = new Map<string, Buffer>();
  const disk: { fullFor?: FullFor | undefined } = {};
  /** The files that the person chooses in the next dialogs. */
  let chosen: string[] = [];
  // Counted outside `start`, so the number goes on rising across restarts.
  let news = 0;
  let program = start();

  // Builds a whole program around one killable life. Everything with a wait in it takes its
  // `load`, `mutate` or `outside` from that life, so that a kill can stop it there.
  function start() {
    const { outside, attachmentStore, load, mutate, life } = startKillable(profile, files, disk);
    const atWork = <Result>(work: () => Promise<Result>) => outside(() => time.during(work));
    // Used for the mail servers. A line that is 'unreached' for good cuts them off as well, while
    // a single such entry in `next` affects only a request to the sync service.
    const onLine = async <Result>(work: () => Promise<Result>) => {
      if (line.later === 'unreached') throw Object.assign(new Error('offline'), { code: 'ECONNREFUSED' });
      return atWork(work);
    };

    const fetchImpl: typeof fetch = (address, options) => {
      // A request without options or without a method counts as GET, as `fetch` itself has it.
      const isReading = (options?.method ?? 'GET') === 'GET';
      // A full service refuses only what it would have to store.
      const isAnswered = isReading && line.next[0] === 'full';
      // An entry is taken from `next` unless a reading request meets 'full' there. With `next` =
      // ['full'], a GET is answered normally and leaves the entry, and the following POST uses it
      // up and gets 413. Once `next` is empty, `later` applies.
      const play: Play = LINE[isAnswered ? 'fine' : (line.next.shift() ?? line.later)];
      // Only the service's own work counts as `time.during`; a delay added by the play lies
      // outside it.
      const answer = outside(async () => play(() => time.during(() => service.fetch(address, options)), ''));
      // Without this, an aborted request would go on waiting for a play that doesn't answer.
      return untilAborted(answer, options?.signal ?? undefined);
    };
    const dialogs = { open: async () => chosen, save: async () => undefined };
    const storage = createDraftStorage({
      load,
      mutate,
      dialogs,
      attachmentStore,
      syncOrigin: service.origin,
      fetchImpl,
    });
    const keepLetters = createKeepLetters(storage);
    const { cloudMail, accountSync } = startSyncServices({
      load,
      mutate,
      origin: service.origin,
      fetchImpl,
      testConnection: async () => ({ ok: true }),
      keepLetters,
    });
    const { remoteMail } = createMailboxRoutes({
      load,
      // The mail service is created once per context, and the returned function hands out the same
      // one each time.
      directMail(context) {
        const mail = createMailService({ ...context, ...servers.reachedThrough(onLine) });
        return async () => mail;
      },
      mailOAuth: { accessToken: never, refuseToken: never },
      microsoftOAuth: { accessToken: never, refuseToken: never },
      cloudMail,
      gatewayMail: createGatewayMail(cloudMail.operation),
      gmailMail: never,
      onArrival() {},
    });
    const writing = createWriting({
      storage,
      mail: { ...remoteMail, readAttachments: async () => [FORWARDED] },
      dialogs,
      accountsChanged() {
        news += 1;
      },
      connectionTrouble: cloudMail.connectionTrouble,
      firstAnswer: cloudMail.firstAnswer,
      notify: async () => {},
    });
    const { disconnectCloudMailbox } = createConnectedOperations({
      load,
      cloudMail,
      syncRunAuto: accountSync.operations.syncRunAuto,
      keepLetters,
    });
    // Started only after all parts are wired together, because the operations above already share
    // `cloudMail` and `keepLetters`.
    writing.start();
    cloudMail.start();

    return {
      operations: writing.operations,
      state: async () => writing.sharedDrafts(await load()),
      disconnect: (accountId: string) => disconnectCloudMailbox({ accountId }),
      // Cancels the running cloud work first, then hands the logout to `keepLetters`, which gets
      // it as the step to carry out.
      async signOut() {
        cloudMail.cancel();
        await keepLetters({}, accountSync.operations.syncLogout);
      },
      signIn: (email: string) =>
        accountSync.operations.syncAuth({ mode: 'login', email, password: PASSWORD }),
      ...life,
    };
  }

  return {
    name,
    profile,
    line,
    disk,
    files,
    choose(...paths: string[]) {
      chosen = paths;
    },
    // A function and not a value, because restarting and restoring replace the program. A caller
    // that keeps the result holds on to the killed one.
    program: () => program,
    /** Returns how often the page was told to reload the state. */
    news: () => news,
    // The old program is killed first, so that two programs never work on the same profile and
    // files.
    restart() {
      program.kill();
      program = start();
    },
    /** Returns a copy of the profile folder. */
    async backUp() {
      // The map is copied, so files added or removed later don't change the backup.
      return { document: await profile.load(), files: new Map(files) };
    },
    // The old program has to be dead before its profile and files are swapped, or it could write
    // its newer state over the restored one.
    async restore(backup: Backup) {
      program.kill();
      // Empties the document before filling it, since assigning alone would leave keys that the
      // backup doesn't have. The clone keeps the backup unchanged for another restore.
      await profile.mutate((now) => {
        for (const key of Object.keys(now)) delete membersOf(now)[key];
        Object.assign(now, structuredClone(backup.document));
      });
      // Refills the same map, because the returned `files` and each started program refer to it.
      files.clear();
      for (const [id, content] of backup.files) files.set(id, content);
      program = start();
    },
  };
}
export type Computer = ReturnType<typeof createComputer>;
