/*
 * Provides tables of named events that a test can apply to one computer of a person, to the
 * person's mailboxes or to the service behind them. An event gets a number that selects a variant,
 * a route or a mailbox, so the same numbers give the same course. Events work on shared state: the
 * service, the mail servers, the backups, and the sets `removed` and `unread`, which note what was
 * taken away or added. Those that replace an answer of the service put it back themselves, except
 * that a slow sync does so only when `finish` is called.
 */
import { SETTINGS } from '../../main/sync/settings/synced-settings.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { editCopy, editDocument } from '../other-programs.ts';
import { held, lost, type Play, refused } from '../stand-ins/plays.ts';
import { changeStatus, connectionOf, connectMailbox } from '../sync-service/connections.ts';
import { CLIENT_IDS } from '../sync-service/mail-settings.ts';
import { serverCopy } from '../sync-service/server-copy.ts';
import { workspaceDocument } from '../sync-service/workspace-document.ts';
import { addressAt, EMAIL, type Person } from './person.ts';
import type { UsedComputer } from './used-computer.ts';

/**
 * The result is `unknown` because some events return nothing and others a promise, so a caller has
 * to await each of them before it goes on.
 */
type Event = (computer: UsedComputer, number: number, person: Person) => unknown;

/** Failed requests during a sync. */
export const TROUBLES = {
  'loses the answer to its copy': ['PUT /v1/vault', lost],
  'loses the answer to its settings': ['PUT /v1/workspace', lost],
  "doesn't learn what is connected": ['GET /v1/mail-connections', refused(503)],
} satisfies Record<string, readonly [route: string, play: Play]>;

/**
 * The number picks one of these by remainder: 6 % 4 is 2, which holds back the reading of the
 * workspace.
 */
const ROUTES = ['GET /v1/vault', 'PUT /v1/vault', 'GET /v1/workspace', 'PUT /v1/workspace'];

export const COMPUTER_EVENTS = {
  syncs: (computer) => {
    // Other events leave the computer offline, so this has to come before the sync.
    computer.isOffline = false;
    return computer.program.sync();
  },
  /** Changes on this computer reach the others only after its next sync. */
  'goes offline': (computer) => {
    computer.isOffline = true;
  },
  /** Holds back an answer of the service, so that changes on the computer happen during the sync. */
  async 'syncs slowly'(computer, number, { service }) {
    const { play, done, release } = held();
    // Only the first request to the route is held back. Later ones, also from other computers, are
    // answered as usual.
    let isFirst = true;
    const restore = service.always(ROUTES[number % ROUTES.length] ?? '', (answer, path) => {
      if (!isFirst) return answer();
      isFirst = false;
      return play(answer, path);
    });
    const run = computer.program.sync();
    // Racing against the sync itself keeps the event from waiting forever if that sync never
    // requests the chosen route.
    await Promise.race([done, run]);
    computer.isOffline = true;
    // Ends the held sync. It first replaces itself by an empty function, so a second call does
    // nothing, then gives the route back before the held answer goes out, and waits until the sync
    // is through.
    computer.finish = async () => {
      computer.finish = async () => {};
      restore();
      release();
      await run;
    };
  },
  async 'is overtaken'(computer, _, { service }) {
    const restore = service.always('PUT /v1/vault', refused(409, { error: 'newer' }));
    await computer.program.sync();
    restore();
    computer.isOffline = true;
  },
  // An odd number interrupts after the copy is sent, an even one after the settings. The service
  // answers first and the store gets its failure before the program receives that reply, so the
  // service has handled a request whose outcome the computer can't note.
  async 'ends before it notes what it has sent'(computer, number, { service }) {
    const restore = service.always(number % 2 ? 'PUT /v1/vault' : 'PUT /v1/workspace', async (answer) => {
      const reply = await answer();
      computer.store.failure = new Error('The program has ended.');
      return reply;
    });
    await computer.program.sync().catch(() => {});
    restore();
    // Has to be cleared before the restart, so that the program starts with a working store.
    computer.store.failure = undefined;
    computer.restart();
  },
  async 'syncs without its mail servers'({ program }, _, { doors }) {
    doors.isSilent = true;
    await program.sync();
    doors.isSilent = false;
  },
  /** The program starts these after each change, even if another sync is running. */
  'syncs everything at once'(computer) {
    const { program } = computer;
    computer.isOffline = false;
    return Promise.all([
      program.syncMailboxChanges(),
      program.settings.refresh(true),
      program.cloudMail.refresh().catch(() => {}),
      program.sync(),
    ]);
  },
  async 'syncs while the others do'(_, __, { computers, look }) {
    // Syncs still held back from earlier events must end first, or they would mix with the ones
    // started below.
    for (const { finish } of computers) await finish();
    await Promise.all(computers.map(({ program }) => program.sync()));
    // The looks start only after all syncs have ended, so each screen is compared in its final
    // state.
    for (const computer of computers) {
      await computer.look();
      await look(computer, `${computer.name} syncs`, { isQuiet: true });
    }
  },
  'only learns what is connected': ({ program }) => program.cloudMail.refresh().catch(() => {}),
  'syncs only its copy': ({ program }) => program.syncMailboxChanges(),
  'syncs only its settings': ({ program }) => program.settings.refresh(true),
  'signs in': (computer, _, person) => person.signIn(computer),
  'signs out': ({ program }) => program.operations.syncLogout(),
  'pauses its sync': ({ program }) => program.operations.syncConfigureAuto({ enabled: false }),
  'resumes its sync': ({ program }) => program.operations.syncConfigureAuto({ enabled: true }),
  restarts: (computer) => computer.restart(),
  'answers what it asks': (computer, number, person) => person.answer(computer, number % 2 === 0),
} satisfies Record<string, Event>;

/** Events of the person's own mailboxes. */
export const MAILBOX_EVENTS = {
  async 'adds a mailbox'({ name, program }, number, { doors, removed }) {
    const email = addressAt(number);
    const provider = email.endsWith('gmail.com') ? 'gmail' : 'mailru';
    const password = doors.passwords[email] ?? '';
    await program.addAccount({ provider, email, password });
    removed.delete(`${email} ${name}`);
  },
  // The remainder keeps the index within the list: number 5 with three accounts removes the one at
  // index 2. The note in `removed` carries the computer's name because other computers may still
  // have the mailbox.
  async 'removes a mailbox'({ name, store, program }, number, { removed }) {
    const { accounts } = await store.load();
    const { id = '', email } = accounts[number % accounts.length] ?? {};
    await program.removeAccount(id);
    removed.add(`${email} ${name}`);
  },
} satisfies Record<string, Event>;

/** Events at the service, independent of the computers. */
export const SERVICE_EVENTS = {
  'a mailbox is connected for all devices'(_, number, { service }) {
    const user = service.findUser(EMAIL);
    const email = addressAt(number);
    // A connection with any other status, such as a disconnected one, is made again.
    if (!user || connectionOf(user, email)?.status === 'connected') return;
    if (email.endsWith('gmail.com'))
      connectMailbox(user, { provider: 'gmail', email, clientId: CLIENT_IDS.gmail });
    else connectMailbox(user, { provider: 'custom', email });
  },
  'a mailbox is disconnected for all devices'(_, number, { service }) {
    const user = service.findUser(EMAIL);
    const connection = user && connectionOf(user, addressAt(number));
    if (connection) changeStatus(connection, 'disconnected');
  },
  /** The browser version keeps only the settings that it knows. */
  async 'the browser changes the settings'({ store, isSignedIn }, number, { service }) {
    if (!(await isSignedIn())) return;
    await editDocument(service, store, (document) => {
      for (const name of ['lineage', 'deletedInCopy', 'mailboxAppearance']) delete document[name];
      // Replaces only `focus` and keeps the other fields. If there is no appearance yet, spreading
      // `undefined` adds nothing.
      document.appearance = { ...(document.appearance as object), focus: number % 2 === 0 };
    });
  },
  /** Faulty programs have done so; every entry of the list must still travel. */
  async 'another program stores nothing and doubles an entry'({ store, isSignedIn }, _, { service }) {
    if (!(await isSignedIn())) return;
    const spoil = (settings: JsonRecord) => {
      for (const [name, list] of Object.entries(settings)) {
        // A list [a, b] becomes [a, b, null, a]. Empty lists are left alone, as they have no entry
        // to double.
        if (Array.isArray(list) && list.length > 0 && name in SETTINGS) list.push(null, list[0]);
      }
    };
    await editDocument(service, store, spoil);
    await editCopy(service, store, ({ settings }) => isRecord(settings) && spoil(settings));
  },
  /** This version can't read the new entries and must keep them. */
  async 'another version sets what only it knows'({ store, isSignedIn }, number, { service, unread }) {
    if (!(await isSignedIn())) return;
    const id = `odd${number}`;
    const add = (settings: JsonRecord, names: readonly string[]) => {
      for (const name of names) {
        const list = settings[name];
        // Without a list nothing is added or noted, so `unread` names only entries that were
        // really put in, such as "mailRules odd7".
        if (!Array.isArray(list)) continue;
        settings[name] = [...list, { id, kind: 'newer' }];
        unread.add(`${name} ${id}`);
      }
    };
    await editDocument(service, store, (document) => add(document, ['accountGroups', 'composePreferences']));
    await editCopy(service, store, ({ settings }) => isRecord(settings) && add(settings, ['mailRules']));
  },
  'the service is restored from a backup'(_, number, { service, backups, unread }) {
    const user = service.findUser(EMAIL);
    // Number 6 takes the third latest backup, at(-3). With fewer backups there is none, and
    // nothing happens.
    const backup = backups.at(-1 - (number % 4));
    if (!user || !backup) return;
    // The restored state may lack entries added after the backup, so they are no longer expected.
    unread.clear();
    // Writes into the existing objects instead of replacing them. Fields that the backup doesn't
    // have stay as they are.
    Object.assign(serverCopy(user), backup.copy);
    Object.assign(workspaceDocument(user), backup.document);
  },
} satisfies Record<string, Event>;

/** Saves the service's present state as a backup. */
export function backUp({ service, backups }: Person): void {
  const user = service.findUser(EMAIL);
  // The spreads copy only the top level, which is enough to keep fields that are later assigned
  // anew.
  if (user) backups.push({ copy: { ...serverCopy(user) }, document: { ...workspaceDocument(user) } });
}
