/*
 * Checks that capped lists of settings, such as searches, signatures or rules, survive syncing
 * between two simulated computers with one mailbox. A table describes how to write a list to a
 * profile, read it back and find it in the service's storage, so the same tests can run over
 * different lists. Entries are made from plain numbers, which lets a test state its expected
 * result as number ranges. A typical test starts both computers, changes their lists, syncs in a
 * fixed order, answers the question if one is raised, then compares both sides. The computer that
 * syncs first gets its entries into the service, so the question falls to the other one.
 */
import { expect, test } from 'vitest';
import { editCopy, editDocument } from '../../../tests/other-programs.ts';
import '../../../tests/quick-pass-phrases.ts';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { createSyncComputer, type SyncComputer } from '../../../tests/sync-computer.ts';
import { connectMailbox } from '../../../tests/sync-service/connections.ts';
import { CLIENT_IDS } from '../../../tests/sync-service/mail-settings.ts';
import { serverCopy } from '../../../tests/sync-service/server-copy.ts';
import { createSyncService } from '../../../tests/sync-service/sync-service.ts';
import { workspaceDocument } from '../../../tests/sync-service/workspace-document.ts';
import { validateAccount } from '../../accounts/mail-account.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { accountImagePolicy, writeExternalImagePreferences } from '../../settings/image-policies.ts';
import { refFor } from '../settings/stored-settings.ts';

/**
 * The tests find the mailbox by this address, because the service can name it by another id than
 * the profile does.
 */
const EMAIL = 'anna@gmail.com';
/**
 * Puts the number into the last twelve digits, so 7 ends in 000000000007, and `numberOf` reads it
 * back from there. Numbers must be whole, not negative and at most twelve digits long for the two
 * to stay inverse.
 */
const idOf = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const numberOf = (id: string) => Number(id.slice(-12));

/** A synced list with its limit, and how entries are put into a profile and read from it. */
type List = {
  /**
   * The highest count that still merges without a question: with 20, ten entries from each
   * computer merge, while ten and eleven make the second computer ask.
   */
  limit: number;
  /**
   * Replaces what the profile held rather than adding to it, so tests pass the complete list, and
   * leaving a number out deletes that entry.
   */
  put(profile: ProfileDocument, account: MailAccount, numbers: readonly number[]): void;
  numbers(profile: ProfileDocument, account: MailAccount): number[];
  /** Returns the list as the service stores it, for the mailbox named `ref` there. */
  stored(settings: JsonRecord, ref: string): unknown[];
  /** An entry that only another version of the program can read. */
  odd: unknown;
  /** Set for lists that always travel in the same place, whatever mailbox they concern. */
  only?: 'copy' | 'document';
};
const LISTS: Record<string, List> = {
  'trusted senders': {
    limit: 40,
    // The number becomes the part before the @, which is what `numbers` parses again.
    put(profile, account, numbers) {
      const senders = numbers.map((number) => `${number}@mail.ru`);
      writeExternalImagePreferences(profile, account, { mode: 'trusted', senders, domains: [] });
    },
    numbers: (profile, { id }) =>
      accountImagePolicy(profile, id)?.senders.map((sender) => Number.parseInt(sender, 10)) ?? [],
    // The fallback array isn't part of the settings, so an entry pushed to it would be lost. Tests
    // that add entries this way first sync a list that isn't empty.
    stored: ({ externalImagePreferences: policies }, ref) =>
      (policies as Record<string, { senders: unknown[] }>)[ref]?.senders ?? [],
    odd: 'все коллеги',
  },
  searches: {
    limit: 30,
    put(profile, { id: accountId }, numbers) {
      profile.savedSearches = numbers.map((number) => ({
        id: idOf(number),
        name: `Поиск ${number}`,
        criteria: { folder: 'INBOX', query: `${number}`, accountId },
      }));
    },
    // Counts the searches of all mailboxes, not just those of the given account. The test with a
    // second mailbox relies on this.
    numbers: ({ savedSearches = [] }) => savedSearches.map(({ id }) => numberOf(id)),
    stored: ({ savedSearches }) => savedSearches as unknown[],
    odd: { id: idOf(999), name: 'Поиск', criteria: { folder: 'INBOX', size: 'large' } },
  },
  templates: {
    limit: 20,
    put(profile, { id: accountId }, numbers) {
      const templates = numbers.map((number) => ({
        id: idOf(number),
        name: `Ответ ${number}`,
        subject: '',
        text: `${number}`,
      }));
      // Leaves a single entry for this mailbox, so the signature and recipients are reset along
      // with the templates.
      profile.composePreferences = [{ accountId, signature: 'Анна', templates, recipients: [] }];
    },
    numbers: ({ composePreferences = [] }, { id }) =>
      composePreferences.flatMap(({ accountId, templates }) =>
        accountId === id ? templates.map((template) => numberOf(template.id)) : [],
      ),
    stored: ({ composePreferences }, ref) =>
      (composePreferences as { accountId: string; templates: unknown[] }[]).find(
        ({ accountId }) => accountId === ref,
      )?.templates ?? [],
    odd: { id: idOf(999), name: 'Ответ'.repeat(20), subject: '', text: '' },
  },
  signatures: {
    limit: 20,
    put(profile, _, numbers) {
      const templates = numbers.map((number) => ({
        id: idOf(number),
        name: `Подпись ${number}`,
        blocks: [{ type: 'text' as const, text: `${number}`, style: 'normal' as const }],
      }));
      // Also clears which signature is chosen, so `choose` has to come after `put`, not before it.
      profile.mailSignatures = { templates, accounts: {}, groups: {} };
    },
    numbers: ({ mailSignatures }) => mailSignatures?.templates.map(({ id }) => numberOf(id)) ?? [],
    // The signatures can be stored under either of two names, and whichever is present is read.
    stored: ({ mailSignatures, signatures }) =>
      ((mailSignatures ?? signatures) as { templates: unknown[] }).templates,
    odd: { id: idOf(999), name: 'Подпись', blocks: [{ type: 'video', href: 'https://example.org' }] },
    only: 'document',
  },
  groups: {
    limit: 100,
    put(profile, { id }, numbers) {
      profile.accountGroups = numbers.map((number) => ({
        id: idOf(number),
        name: `Группа ${number}`,
        parentId: null,
        accountIds: [id],
      }));
    },
    numbers: ({ accountGroups = [] }) => accountGroups.map(({ id }) => numberOf(id)),
    stored: ({ accountGroups }) => accountGroups as unknown[],
    odd: { id: idOf(999), name: 'Группа', parentId: null, accountIds: [], emoji: '🫪🫪' },
    only: 'document',
  },
  rules: {
    limit: 50,
    put(profile, { id: accountId }, numbers) {
      // The array order matters here, since the first fitting rule counts. The last test checks
      // that order separately.
      profile.mailRules = numbers.map((number) => ({
        id: idOf(number),
        accountId,
        from: `${number}@mail.ru`,
        subject: '',
        enabled: true,
        action: 'read',
      }));
    },
    numbers: ({ mailRules = [] }) => mailRules.map(({ id }) => numberOf(id)),
    stored: ({ mailRules }) => mailRules as unknown[],
    odd: { id: idOf(999), accountId: '', from: 'Анна', subject: '', enabled: true, action: 'print' },
    only: 'copy',
  },
};

/**
 * The second argument is a count, not an end: `range(2, 21)` gives 2 to 22.
 */
const range = (from: number, count: number) => Array.from({ length: count }, (_, index) => from + index);

async function settle(computers: readonly SyncComputer[]) {
  // The computers sync one after another, never at once, so the first in the array reaches the
  // service first. Tests depend on that to know who will be asked. Several rounds let a change go
  // up from one computer, come down on the other, and let any merged result travel back.
  for (let round = 0; round < 4; round += 1) for (const computer of computers) await computer.sync();
}

async function entries({ load }: SyncComputer, list: List): Promise<number[]> {
  const profile = await load();
  const account = profile.accounts.find(({ email }) => email === EMAIL);
  // Sorting makes the comparison independent of the merge order. Expected lists therefore have to
  // be written in ascending order.
  return account ? list.numbers(profile, account).toSorted((one, other) => one - other) : [];
}

const put = ({ mutate }: SyncComputer, list: List, numbers: readonly number[]) =>
  mutate((profile) => {
    const account = profile.accounts.find(({ email }) => email === EMAIL);
    // Without the mailbox nothing is written and nothing fails, so a wrong address would only show
    // up in later expectations.
    if (account) list.put(profile, account, numbers);
  });

/**
 * A question can come from two places: the automatic sync of the server copy, or the settings
 * shared through the document. Either one counts.
 */
const isAsked = async ({ load, publicState, settings }: SyncComputer) =>
  (await publicState()).auto?.status === 'conflict' || settings.conflict(await load());

/**
 * Answers as the user of this computer: `takesTheirs` accepts what the other side has stored, and
 * otherwise this computer's own settings are kept. Nothing happens if no question is open.
 */
async function answer({ load, publicState, settings, operations }: SyncComputer, takesTheirs: boolean) {
  if ((await publicState()).auto?.status === 'conflict') {
    // The pull yields the id of the transfer that is then applied, so these two calls can't change
    // places. The answer itself goes in as `applySettings`.
    const { id } = await operations.syncPull();
    await operations.applyTransfer({ id, replaceEmails: [], applySettings: takesTheirs });
  }
  // The profile is loaded again, because applying the transfer may have changed it.
  if (!settings.conflict(await load())) return;
  await settings.operations.resolveWorkspaceConflict(takesTheirs ? 'browser' : 'windows');
}

type Prepare = (here: SyncComputer, there: SyncComputer) => Promise<unknown>;

/**
 * Two computers with one mailbox, prepared before they sign in and sync. Its settings travel in the server copy, or in the
 * document shared with the browser.
 */
async function meet(isShared: boolean, prepare: Prepare = async () => {}) {
  const service = createSyncService();
  // A function, so that each computer gets an account from its own call.
  const account = () => validateAccount({ id: 'anna', provider: 'gmail', email: EMAIL, password: 'x' });
  const here = createSyncComputer(service, { accounts: [account()] });
  const there = createSyncComputer(service, { accounts: [account()] });
  // Has to run before the first sign-in: the lists then exist on both sides before either has
  // synced, so they meet as two independent lists and not as edits of a common one.
  await prepare(here, there);
  // Registering creates the user that the next line looks up. The other computer signs in to the
  // same user after the first sync, when this one's settings are already up.
  await here.signIn('register');
  const user = service.user('anna@example.org');
  // In the document the mailbox goes by the id given when it is connected, while in the server
  // copy its name is derived from the address.
  const { id: ref } = isShared
    ? connectMailbox(user, { provider: 'gmail', email: EMAIL, clientId: CLIENT_IDS.gmail })
    : { id: refFor({ email: EMAIL }) };
  await here.sync();
  await there.signIn();
  await settle([here, there]);
  return {
    user,
    here,
    there,
    /** Edits the stored settings like another version of the program. The mailbox is named `ref` there. */
    edit: (change: (settings: JsonRecord, ref: string) => void) =>
      isShared
        ? editDocument(service, here, (settings) => change(settings, ref))
        : editCopy(service, here, ({ settings }) => change(settings as JsonRecord, ref)),
  };
}

/**
 * Combines each list with the places it can travel in and with one below, exactly at and one above
 * its limit. Rules, for example, give three cases in the copy, and templates give six.
 */
const cases = Object.entries(LISTS).flatMap(([name, { only }]) =>
  (only ? [only] : (['copy', 'document'] as const)).flatMap((place) =>
    [-1, 0, 1].map((more) => ({ name, place, isShared: place === 'document', more })),
  ),
);

test.each(cases)(
  '$name of two computers are merged or, above the limit, chosen by the user: limit + $more, in the $place',
  async ({ name, isShared, more }) => {
    const list = LISTS[name] as List;
    const half = list.limit / 2;
    // Both answers are tried when the total is above the limit. Otherwise nobody is asked, and one
    // pass is enough.
    for (const takesTheirs of more > 0 ? [false, true] : [false]) {
      // For a limit of 40 and one more, this gives 1 to 20 and 101 to 121, so 41 in total. The
      // largest half is 50, so the two ranges can't overlap.
      const [ours, theirs] = [range(1, half), range(101, half + more)];
      const { here, there } = await meet(isShared, async (one, other) => {
        await put(one, list, ours);
        await put(other, list, theirs);
      });
      if (more <= 0) {
        for (const computer of [here, there]) {
          expect(await entries(computer, list)).toEqual([...ours, ...theirs]);
          expect(await computer.trouble()).toEqual([]);
        }
        continue;
      }
      // Above the limit nothing is cut off or partly merged: each side keeps its own list until
      // the answer.
      expect([await entries(here, list), await entries(there, list)]).toEqual([ours, theirs]);
      expect([await isAsked(here), await isAsked(there)]).toEqual([false, true]);
      await answer(there, takesTheirs);
      await settle([there, here]);
      // "Theirs" is seen from `there`, so accepting it brings in the list of `here`. The list of
      // `here` isn't compared, because with the copy each side may keep its own.
      expect(await entries(there, list)).toEqual(takesTheirs ? ours : theirs);
      for (const computer of [here, there]) expect(await computer.trouble()).toEqual([]);
    }
  },
);

/**
 * The latin1 encoding keeps \x89 as one byte, where UTF-8 would make it two and break the PNG
 * signature. The 47,008 bytes become 62,680 characters in base64.
 */
const LOGO = Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), Buffer.alloc(47_000)]).toString(
  'base64',
);
/** Makes the entries of a list so large that two of them have room, and four don't. */
const enlarge: Record<string, (profile: ProfileDocument) => void> = {
  signatures({ mailSignatures }) {
    for (const { blocks } of mailSignatures?.templates ?? []) {
      blocks.push({ type: 'image', mimeType: 'image/png', content: LOGO, alt: '' });
    }
  },
  templates({ composePreferences = [] }) {
    for (const { templates } of composePreferences) {
      // The letter takes two bytes in UTF-8, so one text is 18,000 bytes: two make 36,000 and four
      // make 72,000.
      for (const template of templates) template.text = 'я'.repeat(9_000);
    }
  },
};

test.each(
  Object.keys(enlarge).flatMap((name) => [false, true].map((takesTheirs) => ({ name, takesTheirs }))),
)(
  '$name that are too large in total stay separate until the user chooses: theirs $takesTheirs',
  async ({ name, takesTheirs }) => {
    const list = LISTS[name] as List;
    // Four entries are far below the limit of 20, so it can only be their size that keeps the
    // lists apart.
    const { here, there } = await meet(true, async (one, other) => {
      await put(one, list, [1, 2]);
      await put(other, list, [3, 4]);
      for (const { mutate } of [one, other]) await mutate((profile) => enlarge[name]?.(profile));
    });
    expect([await entries(here, list), await entries(there, list)]).toEqual([
      [1, 2],
      [3, 4],
    ]);
    await answer(there, takesTheirs);
    await settle([here, there]);
    const chosen = takesTheirs ? [1, 2] : [3, 4];
    for (const computer of [here, there]) {
      expect([await entries(computer, list), await computer.trouble()]).toEqual([chosen, []]);
    }
  },
);

/**
 * Replaces the whole map of choices with one for the first account. Without signatures in the
 * profile it does nothing.
 */
const choose = (computer: SyncComputer, number: number) =>
  computer.mutate(({ accounts, mailSignatures }) => {
    const fields = { templateId: idOf(number), title: '', website: '', personalUrl: '' };
    if (mailSignatures) mailSignatures.accounts = { [accounts[0]?.id ?? '']: fields };
  });
const chosenOn = async ({ load }: SyncComputer) => {
  const { accounts, mailSignatures } = await load();
  return mailSignatures?.accounts[accounts[0]?.id ?? '']?.templateId;
};

test('a signature that has no room elsewhere stays chosen here, and is chosen there after the answer "ours"', async () => {
  const list = LISTS.signatures as List;
  const { here, there } = await meet(true, (one) => put(one, list, range(1, 19)));
  // Both start from the same 19 entries and add a different one, which makes 21 for a limit of 20.
  // Since `here` syncs first, its 22 takes the last place and 21 has to wait.
  await put(there, list, [...range(1, 19), 21]);
  await choose(there, 21);
  await put(here, list, [...range(1, 19), 22]);
  await settle([here, there]);
  // The choice of 21 must not reach `here`, where that signature doesn't exist, and must not be
  // dropped on `there` either.
  expect([await chosenOn(here), await chosenOn(there)]).toEqual([undefined, idOf(21)]);
  await answer(there, false);
  await settle([here, there]);
  expect([await chosenOn(here), await chosenOn(there)]).toEqual([idOf(21), idOf(21)]);
});

test('signatures that were replaced one after the other take no room in the server copy', async () => {
  const list = LISTS.signatures as List;
  const { here, there, edit } = await meet(false, (one) => put(one, list, [1]));
  // Makes 21 replacements, so if the old signatures still counted, the list would pass its limit
  // of 20 before the end.
  for (const number of range(2, 21)) {
    await put(here, list, [number]);
    await choose(here, number);
    await settle([here, there]);
  }
  expect([await chosenOn(there), await entries(there, list)]).toEqual([idOf(22), [22]]);
  // Here `edit` is only a way to look at the stored settings. `toMatchObject` also compares the
  // array length, so a leftover entry would fail.
  await edit((settings, ref) => expect(list.stored(settings, ref)).toMatchObject([{ id: idOf(22) }]));
});

test.each(cases.filter(({ more }) => more >= 0))(
  '$name added by two computers are merged or, above the limit, chosen by the user: limit + $more, in the $place',
  async ({ name, isShared, more }) => {
    const list = LISTS[name] as List;
    // Leaves four free places. With a limit of 40, 36 are shared and each side adds two, which
    // fills the list exactly; one more on `there` makes 41.
    const both = range(1, list.limit - 4);
    const { user, here, there } = await meet(isShared, (one) => put(one, list, both));
    expect(await entries(there, list)).toEqual(both);
    // Taken before the additions, so restoring it puts the service behind both computers. The
    // spread copies only the top-level fields, and nested values stay shared with the original.
    const backup = [{ ...serverCopy(user) }, { ...workspaceDocument(user) }] as const;

    const [ours, theirs] = [
      [...both, ...range(201, 2)],
      [...both, ...range(301, 2 + more)],
    ];
    await put(here, list, ours);
    await put(there, list, theirs);
    await settle([here, there]);
    const all = [...new Set([...ours, ...theirs])];
    const expected = more > 0 ? [ours, theirs] : [all, all];
    expect([await entries(here, list), await entries(there, list)]).toEqual(expected);
    if (more > 0) await answer(there, false);

    // The service is restored from the backup.
    Object.assign(serverCopy(user), backup[0]);
    Object.assign(workspaceDocument(user), backup[1]);
    await settle([there, here]);
    // The older state must not delete what was added since. After a conflict only the count is
    // checked, as the lists may have been merged or chosen differently.
    expect((await entries(there, list)).length).toBeGreaterThanOrEqual(theirs.length);
    if (more === 0) expect(await entries(here, list)).toEqual(all);
    if (more === 0) for (const computer of [here, there]) expect(await computer.trouble()).toEqual([]);
  },
);

test.each(cases.filter(({ more }) => more === 0))(
  '$name with an entry that only another version can read, in the $place',
  async ({ name, isShared }) => {
    const list = LISTS[name] as List;
    const both = range(1, 5);
    const { here, there, edit } = await meet(isShared, (one) => put(one, list, both));
    await edit((settings, ref) => {
      const stored = list.stored(settings, ref);
      // One known entry becomes unreadable, and a new one is added.
      const { odd } = list;
      // The known entry keeps its id 1, so the service holds an unreadable form of something both
      // computers can still read. A sender is plain text without an id, so for that list an entry
      // is only added.
      if (typeof odd === 'object') stored[0] = { ...odd, id: idOf(1) };
      stored.push(odd);
    });
    await settle([here, there]);
    // One side deletes 5 while the other adds 6. Both edits have to arrive although the list holds
    // entries neither computer understands.
    await put(here, list, both.slice(0, 4));
    await put(there, list, [...both, 6]);
    await settle([here, there]);
    for (const computer of [here, there]) {
      expect(await computer.trouble()).toEqual([]);
      expect(await entries(computer, list)).toEqual([1, 2, 3, 4, 6]);
    }
    // Looks at the storage again: the edits above must have passed the unreadable entries through
    // unchanged.
    await edit((settings, ref) => {
      expect(list.stored(settings, ref)).toContainEqual(list.odd);
      if (typeof list.odd === 'object') {
        expect(list.stored(settings, ref)).toContainEqual({ ...list.odd, id: idOf(1) });
      }
    });
  },
);

const answers = cases
  .filter(({ more }) => more === 0)
  .flatMap((one) => [false, true].map((takesTheirs) => ({ ...one, takesTheirs })));

test.each(answers)(
  '$name in the $place are full of entries that only another version can read, which no answer deletes: theirs $takesTheirs',
  async ({ name, isShared, takesTheirs }) => {
    const list = LISTS[name] as List;
    const both = range(1, 4);
    const { here, there, edit } = await meet(isShared, (one) => put(one, list, both));
    const { odd } = list;
    // These count towards the limit although no computer shows them. With a limit of 20 there are
    // 14, plus 4 known ones, so two places are left: `here` takes both, and the two from `there`
    // no longer fit.
    const unread = range(1000, list.limit - 6).map((number) =>
      typeof odd === 'object' ? { ...odd, id: idOf(number) } : `${odd} ${number}`,
    );
    await edit((settings, ref) => void list.stored(settings, ref).push(...unread));
    const [ours, theirs] = [
      [...both, 201, 202],
      [...both, 301, 302],
    ];
    await put(here, list, ours);
    await put(there, list, theirs);
    await settle([here, there]);
    expect([await isAsked(here), await isAsked(there)]).toEqual([false, true]);
    await answer(there, takesTheirs);
    await settle([there, here]);
    // With the copy, "ours" means that each side keeps its list.
    const chosen = takesTheirs ? [ours, ours] : [isShared ? theirs : ours, theirs];
    expect([await entries(here, list), await entries(there, list)]).toEqual(chosen);
    for (const computer of [here, there]) expect(await computer.trouble()).toEqual([]);
    await edit((settings, ref) => {
      // Whichever answer was given, all the unreadable entries must still be stored, even though
      // the user never saw them.
      expect(list.stored(settings, ref)).toEqual(expect.arrayContaining(unread));
    });
  },
);

test.each([false, true])(
  'searches of a mailbox that only one computer has fill its list, and no answer deletes them: theirs %s',
  async (takesTheirs) => {
    const list = LISTS.searches as List;
    const { here, there } = await meet(true);
    const other = validateAccount({ id: 'other', provider: 'mailru', email: 'other@mail.ru', password: 'x' });
    await here.mutate((profile) => {
      profile.accounts.push(other);
      // Calls the list directly, since the `put` helper writes only for the common mailbox. These
      // 25 and the 10 from the other computer make 35, above the limit of 30.
      list.put(profile, other, range(1, 25));
    });
    await put(there, list, range(101, 10));
    // The order is reversed here: `there` goes first, so the question comes up on the computer
    // with the additional mailbox.
    await there.sync();
    await here.sync();
    expect(await isAsked(here)).toBe(true);
    await answer(here, takesTheirs);
    await here.sync();
    // Other searches may be present as well, depending on the answer, so only the 25 that must
    // survive are required.
    expect(await entries(here, list)).toEqual(expect.arrayContaining(range(1, 25)));
    expect(await isAsked(here)).toBe(false);
  },
);

test.each([false, true])(
  'a signature and a folder mark that only another version can read delete none: in the document %s',
  async (isShared) => {
    const { here, there, edit } = await meet(isShared, async (one) => {
      await put(one, LISTS.templates as List, [1]);
      await one.mutate((profile) => {
        profile.folderAppearances = { anna: { Счета: { emoji: '📁' } } };
      });
    });
    const odd = { signature: 'Анна '.repeat(600), emoji: '🫪🫪' };
    // Used twice, first to write the odd values and then to check that they are still stored. It
    // takes the first entry and the first mailbox, so it needn't know the name the service uses.
    const editBoth = (change: (entry: object, marks: object) => void) =>
      edit(({ composePreferences, folderAppearances }) => {
        const [marks = {}] = Object.values(folderAppearances as Record<string, { Счета: object }>);
        change((composePreferences as object[])[0] ?? {}, marks);
      });
    await editBoth((entry, marks) => {
      Object.assign(entry, { signature: odd.signature });
      Object.assign(marks, { Счета: { emoji: odd.emoji } });
    });
    await settle([there, here]);
    for (const { load } of [here, there]) {
      const profile = await load();
      // The computers keep their last readable values instead of showing the odd ones or an empty
      // signature.
      expect(profile.composePreferences).toMatchObject([{ signature: 'Анна' }]);
      expect(profile.folderAppearances?.[profile.accounts[0]?.id ?? '']).toEqual({
        Счета: { emoji: '📁' },
      });
    }
    await editBoth((entry, marks) => {
      expect([entry, marks]).toMatchObject([{ signature: odd.signature }, { Счета: { emoji: odd.emoji } }]);
    });
  },
);

test.each([false, true])(
  'settings in a form that only another version can read delete nothing: in the document %s',
  async (isShared) => {
    // Leaves out the lists that travel only in the other place, as they wouldn't be touched by the
    // edit.
    const lists = Object.values(LISTS).filter(({ only }) => only !== (isShared ? 'copy' : 'document'));
    const { here, there, edit } = await meet(isShared, async (one) => {
      for (const list of lists) await put(one, list, range(1, 3));
    });
    await edit((settings) => {
      for (const [name, value] of Object.entries(settings)) {
        // Turns each array into an object and anything else into an array, so no setting has the
        // expected type. The lineage is left as it is.
        if (name !== 'lineage') settings[name] = Array.isArray(value) ? { newer: value } : [{ newer: value }];
      }
    });
    await settle([there, here]);
    for (const computer of [here, there]) {
      for (const list of lists) expect(await entries(computer, list)).toEqual([1, 2, 3]);
      expect(await computer.trouble()).toEqual([]);
    }
  },
);

test('the order of rules, of which the first that fits counts, is the same everywhere', async () => {
  const rules = LISTS.rules as List;
  const { here, there } = await meet(false, (one) => put(one, rules, [1, 2, 3]));
  // Reads the ids unsorted, because `entries` would hide the order being tested.
  const orders = () =>
    Promise.all(
      [here, there].map(async ({ load }) => (await load()).mailRules?.map(({ id }) => numberOf(id))),
    );
  // Each row holds the edits of `here` and `there` and the common result, and starts from the
  // result of the row before. In the first, 4 was added right after 3, so it follows 3 to the
  // front when the other side moves it.
  for (const [ours, theirs, all] of [
    [
      [3, 1, 2],
      [1, 2, 3, 4],
      [3, 4, 1, 2],
    ],
    [
      [5, 3, 4, 1, 2],
      [3, 4, 1, 2, 6],
      [5, 3, 4, 1, 2, 6],
    ],
    // Both have made the same rules, in another order.
    [
      [5, 3, 4, 1, 2, 6, 7, 8],
      [5, 3, 4, 1, 2, 6, 8, 7],
      [5, 3, 4, 1, 2, 6, 8, 7],
    ],
  ] as const) {
    await put(here, rules, ours);
    await put(there, rules, theirs);
    // `there` syncs first, and in the last row its order, 8 before 7, is the one expected on both.
    await settle([there, here]);
    expect(await orders()).toEqual([all, all]);
  }
});
