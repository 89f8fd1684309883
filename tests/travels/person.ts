import type { ProfileDocument } from '../../main/profile/profile-document.ts';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { normalizeSignatureSettings } from '../../shared/compose/signature.ts';
import type { JsonRecord } from '../../shared/records.ts';
import { editCopy, editDocument } from '../other-programs.ts';
import { createMailDoors } from '../stand-ins/mail-doors.ts';
import { createSyncService } from '../sync-service/sync-service.ts';
import { createJudge } from './judge.ts';
import { MAILBOXES, nameOf, shownSettings } from './shown-settings.ts';
import { createUsedComputer, type UsedComputer } from './used-computer.ts';

export const EMAIL = 'anna@example.org';
/** The second mailbox is replaced when it is connected for all devices. */
const ADDRESSES = ['home@mail.ru', 'anna@gmail.com', 'job@mail.ru'] as const;
export const addressAt = (number: number) => ADDRESSES[number % ADDRESSES.length] ?? ADDRESSES[0];

const SILENT_ROUNDS = 5;
/** The program postpones nothing for longer than this. */
const LONG_MS = 3_600_000;
const { now } = Date;
let waited = 0;
Date.now = () => now() + waited;

/** The occasion of looking at a screen. */
type Look = {
  /** True if the differences are the person's own changes, not the result of a sync. */
  isOwnAction?: boolean;
  /** True if nothing should be logged without differences. */
  isQuiet?: boolean;
};

/** A person with several computers, who notices when a setting is lost or returns, and when the program asks needlessly. */
export function createPerson(names: readonly string[]) {
  const service = createSyncService();
  const doors = createMailDoors(Object.fromEntries(ADDRESSES.map((email) => [email, 'пароль'])));
  const opens = ({ email, password }: MailAccount) => password === doors.passwords[email];
  const judge = createJudge();
  const computers = names.map((name) => createUsedComputer(service, name, doors));
  /** The computers that have signed in at least once. */
  const met = new Set<UsedComputer>();
  /** For each computer, the mailboxes that could be opened. */
  const opened = new Map<UsedComputer, string[]>();
  /** The mailboxes that were ever there, and those that a computer has opened by itself, as address and computer. */
  const everThere = new Set<string>();
  const everOpened = new Set<string>();
  /** The mailboxes that the person has removed, as address and computer. */
  const removed = new Set<string>();
  const unread = new Set<string>();
  /** The searches that have got a number, because another one had their name. */
  const numbered = new Set<string>();
  const log: string[] = [];
  const faults: string[] = [];
  /** Questions although nothing can be seen to differ. They annoy the person, but lose nothing. */
  const needless: string[] = [];

  const screenOf = async (computer: UsedComputer) => {
    const { accounts } = await computer.store.load();
    const orders = Map.groupBy(computer.rules, ({ accountId }) => accountId);
    return {
      isOnline: !computer.isOffline && (await computer.isSignedIn()),
      mailboxes: accounts.map(nameOf),
      connected: accounts
        .filter(({ cloudConnection: one }) => one && one.status !== 'disconnected')
        .map(nameOf),
      shown: await shownSettings(computer, numbered),
      orders: new Map(
        accounts.map((account) => [nameOf(account), (orders.get(account.id) ?? []).map(({ id }) => id)]),
      ),
    };
  };

  async function look(
    computer: UsedComputer,
    text: string,
    { isOwnAction = false, isQuiet = false }: Look = {},
  ) {
    const { name, store } = computer;
    const action = isOwnAction ? { isEarly: !met.has(computer) } : undefined;
    const news = judge.look(name, await screenOf(computer), action);
    const details = news.length > 0 ? ` → ${news.join('; ')}` : '';
    if (details || !isQuiet) log.push(`${text}${details}`);
    const { accounts } = await store.load();
    const closed = accounts.filter((account) => !(account.cloudConnection || opens(account)));
    for (const { email, password } of closed) {
      if (opened.get(computer)?.includes(email)) faults.push(`${name} no longer opens ${email}: ${password}`);
    }
    await noteOpened(computer);
  }

  /**
   * Records which mailboxes open. After changing a password, the person knows on which computers it must still be entered.
   */
  async function noteOpened(computer: UsedComputer): Promise<void> {
    const { accounts } = await computer.store.load();
    const addresses = accounts.filter(opens).map(({ email }) => email);
    opened.set(computer, addresses);
    for (const { email } of accounts) everThere.add(`${email} ${computer.name}`);
    for (const address of addresses) everOpened.add(`${address} ${computer.name}`);
  }

  /** Answers the program's question and returns whether there was one. */
  async function answer(computer: UsedComputer, takesTheirs: boolean): Promise<boolean> {
    const { program, store, name } = computer;
    const choice = takesTheirs ? 'theirs' : 'ours';
    const disputed = judge.disputed();
    const { auto } = await program.publicState();
    if (auto?.status === 'conflict') {
      const { conflicts = [], settingsConflicts = [] } = auto;
      const { id, accounts, settings = [] } = await program.operations.syncPull();
      // The window shows differences of names, and mentions differences of the badge or the sign-in.
      const differs = (address: string) =>
        disputed.has(MAILBOXES) ||
        accounts.some(({ email, ...one }) => email === address && one.displayName !== one.localDisplayName);
      const isVisible = (label: string) => disputed.has(label) && settings.includes(label);
      const vain = [
        ...conflicts.filter((address) => !differs(address)),
        ...settingsConflicts.filter((label) => !isVisible(label)),
      ];
      for (const what of vain)
        needless.push(`${name} asks about ${what}, where nothing can be seen to differ`);
      const sections = [...(conflicts.length > 0 ? [MAILBOXES] : []), ...settingsConflicts];
      const note = judge.answer(name, sections, { takesTheirs, isAboutCopy: true });
      const replaceEmails = takesTheirs ? conflicts : [];
      await program.operations.applyTransfer({ id, replaceEmails, applySettings: takesTheirs });
      await computer.look();
      await look(computer, `${name} answers "${choice}" about ${[...conflicts, ...settingsConflicts]}`);
      note();
      return true;
    }
    if (!program.settings.conflict(await store.load())) return false;
    if (disputed.size === 0) needless.push(`${name} asks about settings, and none differs`);
    const note = judge.answer(name, [...disputed], { takesTheirs });
    await program.resolveWorkspaceConflict(takesTheirs ? 'browser' : 'windows');
    await computer.look();
    await look(computer, `${name} answers "${choice}" about settings`);
    note();
    return true;
  }

  /** Checks that every mailbox is on all computers, and opens on all of them if it opens on one. */
  async function judgeMailboxes(): Promise<void> {
    const stored = computers.map(async ({ name, store }) => ({
      name,
      accounts: (await store.load()).accounts,
    }));
    const there = (await Promise.all(stored)).flatMap(({ name, accounts }) =>
      accounts.map((account) => ({ name, ...account })),
    );
    for (const [address, copies] of Map.groupBy(there, ({ email }) => email)) {
      const isOver = copies.every(({ cloudConnection }) => cloudConnection?.status === 'disconnected');
      for (const { name } of computers) {
        const key = `${address} ${name}`;
        // A new computer doesn't get a mailbox that was disconnected for all devices before.
        const isWanted = !removed.has(key) && (!isOver || everThere.has(key));
        if (isWanted && !copies.some((copy) => copy.name === name)) faults.push(`${name} has no ${address}`);
      }
      // After a connection for all devices, a computer without a sign-in of its own asks for one in the browser.
      const own = copies.filter(
        ({ name, cloudConnection, oauth }) =>
          !cloudConnection && (!oauth || everOpened.has(`${address} ${name}`)),
      );
      const closed = own.filter((copy) => !opens(copy));
      if (closed.length === own.length) continue;
      for (const { name, password } of closed) faults.push(`${name} can't open ${address} with ${password}`);
    }
  }

  /** Checks that the service still has the entries that no computer can read, and nothing that other programs refuse. */
  async function judgeService(): Promise<void> {
    const [{ store } = createUsedComputer(service, '', doors)] = computers;
    const check = (settings: JsonRecord, names: readonly string[]) => {
      for (const wanted of unread) {
        const [name = '', id] = wanted.split(' ');
        const list = settings[name] as ({ id?: string } | null)[] | undefined;
        if (names.includes(name) && !list?.some((entry) => entry?.id === id))
          faults.push(`${wanted} is gone`);
      }
      return false;
    };
    await editDocument(service, store, (document) => {
      // The browser version refuses choices of signatures that aren't there.
      normalizeSignatureSettings(document.signatures);
      return check(document, ['accountGroups', 'composePreferences']);
    });
    await editCopy(service, store, ({ settings = {} }) => {
      normalizeSignatureSettings((settings as JsonRecord).mailSignatures);
      return check(settings as JsonRecord, ['mailRules']);
    });
  }

  return {
    service,
    doors,
    computers,
    log,
    faults,
    needless,
    look,
    answer,
    noteOpened,
    removed,
    /** The list and the id of each entry that another version has added at the service. */
    unread,
    /** The backups of the service, the newest last. */
    backups: [] as { copy: object; document: object }[],

    waitLong() {
      waited += LONG_MS;
      for (const { refused } of computers) refused.clear();
    },

    isNew: (computer: UsedComputer) => !met.has(computer),
    isSignedOut: async (computer: UsedComputer) => met.has(computer) && !(await computer.isSignedIn()),

    async signIn(computer: UsedComputer): Promise<void> {
      if (await computer.isSignedIn()) return;
      await computer.program.signIn(service.findUser(EMAIL) ? 'login' : 'register');
      met.add(computer);
    },

    /** Checks the result after all computers have synced and no changes are left. */
    async judgeEnd(): Promise<void> {
      const screens = computers.map(async (one) => [one.name, await screenOf(one)] as const);
      faults.push(...judge.verdict(new Map(await Promise.all(screens))));
      await judgeMailboxes();
      await judgeService();
      for (const { name, program, triedAgain } of computers) {
        for (const password of triedAgain) faults.push(`${name} tries a refused password again: ${password}`);
        for (const trouble of await program.trouble()) faults.push(`${name} still says: ${trouble}`);
      }
      for (const request of service.malformed) faults.push(`malformed: ${JSON.stringify(request)}`);
    },

    /** Checks that further syncs change nothing, neither here nor at the service. */
    async judgeSilence(): Promise<void> {
      const profiles = () => Promise.all(computers.map(async ({ store }) => withoutTime(await store.load())));
      const before = await profiles();
      const [requests, refused] = [service.requests.length, doors.refused.length];
      for (let round = 0; round < SILENT_ROUNDS; round += 1) {
        for (const { program } of computers) await program.sync();
      }
      const sent = service.requests.slice(requests).filter(({ route }) => !route.startsWith('GET'));
      faults.push(...sent.map(({ route }) => `no silence: ${route}`));
      for (const [index, profile] of (await profiles()).entries()) {
        if (profile !== before[index]) faults.push(`no silence: ${names[index]} changes its profile`);
      }
      if (doors.refused.length > refused) faults.push('no silence: a refused password is tried again');
    },
  };
}
export type Person = ReturnType<typeof createPerson>;

/** Every run records its time, which is not a change. */
const withoutTime = (profile: ProfileDocument) =>
  JSON.stringify(profile, (key, value) => (key === 'lastSynced' ? undefined : value));
