/*
 * Checks how saving or deleting a contact changes the mail rule for its folder, and what is left
 * when a step fails. `start` builds a small world in memory that records calls by name and can
 * make chosen ones throw. The tests send changes through it and then compare the stored rules or
 * the recorded calls.
 */
import { expect, test } from 'vitest';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { type ContactChange, mutateWithContactRule } from './change-contact.ts';
import { contactFolderRule } from './contact-folder-rule.ts';

const anna = { id: 'anna', name: 'Анна', email: 'anna@example.org' };
const moved = { ...anna, email: 'belova@example.org' };
const projects = { accountId: 'a', path: 'Проекты' };
/**
 * Has another id and no `fromMatch`, so it doesn't count as the rule for the contact's folder. The
 * first table expects it to stay in front, unchanged.
 */
const ordinary = { ...contactFolderRule(anna, projects), id: 'own' };
delete ordinary.fromMatch;
const bound = contactFolderRule(anna, projects);
/**
 * A null `base` stands for a contact that is new to the book.
 */
const save = (contact: typeof anna, base: typeof anna | null = anna): ContactChange => ({
  ...{ kind: 'save-contact', syncOwner: 'u', contact, base },
});
const remove: ContactChange = { kind: 'delete-contact', syncOwner: 'u', base: anna };
const folder = (path: string, selectable = true): MailFolder => ({
  ...{ path, name: path, specialUse: null, selectable },
});

/** Serves rules and the book. `fails` lists the calls that fail, counted from 1. */
function start(rules: MailRule[], fails: Record<string, number[]> = {}) {
  const calls: string[] = [];
  function call(name: string) {
    calls.push(name);
    // The current call is already in the list, so the first one counts as 1. `{ apply: [1],
    // getMailRules: [2] }` lets the first reading of the rules pass, then fails the save and the
    // reading that starts the restoring.
    const count = calls.filter((done) => done === name).length;
    if (fails[name]?.includes(count)) throw new Error(`${name} не удалось.`);
  }
  // `rules` is what the bridge has stored, `shown` what the user saw. Setting `rules` alone plays
  // the part of another device.
  const world = {
    rules,
    shown: rules,
    calls,
    change: (change: ContactChange, choice?: typeof projects, formerId?: string) =>
      mutateWithContactRule(change, choice, {
        bridge: {
          async getMailRules() {
            call('getMailRules');
            return world.rules;
          },
          async setMailRules(next) {
            // Throws before storing, so a failed write leaves the rules as they were.
            call('setMailRules');
            world.rules = next;
            return next;
          },
          // `Группа` is listed but can't be selected, so it must still be refused.
          listFolders: async () => [folder('INBOX'), folder('Проекты'), folder('Группа', false)],
        },
        shownRules: world.shown,
        onRules: (next) => {
          world.shown = next;
        },
        reloadRules: () => calls.push('reload'),
        formerId,
        apply: async () => call('apply'),
      }),
  };
  return world;
}

// Where another device changed the address, `base` and the contact already agree, and only the old
// `from` of the rule shows that it must be updated. With `formerId`, the rule is found under
// `anna` and stored under the new id.
test.each([
  { what: 'an unchanged address', before: [bound], change: save({ ...anna, name: 'Аня' }), after: [bound] },
  { what: 'another address', before: [bound], change: save(moved), after: [{ ...bound, from: moved.email }] },
  { what: 'a chosen folder', before: [], change: save(anna, null), choice: projects, after: [bound] },
  {
    what: 'no folder any more',
    before: [bound],
    change: save(anna),
    choice: { ...projects, path: '' },
    after: [],
  },
  { what: 'its deletion', before: [bound], change: remove, after: [] },
  {
    what: 'an address that another device changed',
    before: [bound],
    change: save({ ...moved, name: 'Аня' }, moved),
    after: [{ ...bound, from: moved.email }],
  },
  {
    what: 'a new id, as another device deleted the old one,',
    before: [bound],
    change: save({ ...anna, id: 'anna again' }, null),
    formerId: 'anna',
    after: [{ ...bound, id: 'anna again' }],
  },
])(
  "the rule for a contact's folder is updated after saving $what",
  async ({ before, change, choice, formerId, after }) => {
    const world = start([ordinary, ...before]);
    await world.change(change, choice, formerId);
    expect(world.rules).toEqual([ordinary, ...after]);
    expect(world.calls.at(-1)).toBe('apply');
  },
);

test("saving a contact without a folder change doesn't load the rules", async () => {
  const world = start([bound]);
  await world.change(save({ ...anna, name: 'Аня' }));
  // For a new contact, an empty path asks for nothing, so the rules aren't read either.
  await world.change(save(anna, null), { ...projects, path: '' });
  expect(world.calls).toEqual(['apply', 'apply']);
});

// The last two rows fail both the save and the restoring: the rule stays lost, the message tells
// of both, and a reload is expected. In the other rows the rule was never removed or has been put
// back.
test.each([
  { fails: { getMailRules: [1] }, rules: [bound], error: 'getMailRules не удалось.' },
  { fails: { setMailRules: [1] }, rules: [bound], error: 'setMailRules не удалось.' },
  { fails: { apply: [1] }, rules: [bound], error: 'apply не удалось.' },
  {
    fails: { apply: [1], getMailRules: [2] },
    rules: [],
    error: /^apply не удалось. Не удалось восстановить/,
  },
  {
    fails: { apply: [1], setMailRules: [2] },
    rules: [],
    error: /^apply не удалось. Не удалось восстановить/,
  },
])('if $fails fails, deleting a contact leaves the rules $rules', async ({ fails, rules, error }) => {
  const world = start([bound], fails);
  await expect(world.change(remove)).rejects.toThrow(error);
  expect(world.rules).toEqual(rules);
  expect(world.calls.includes('reload')).toBe(rules.length === 0);
});

test("a contact's folder that is missing or was changed on another device is not overwritten", async () => {
  const world = start([bound]);
  // One can't be selected, one differs from `INBOX` in case, and one isn't listed.
  for (const path of ['Группа', 'inbox', 'Нет такой']) {
    await expect(world.change(save(anna), { ...projects, path })).rejects.toThrow('Папка недоступна.');
  }
  world.rules = [{ ...bound, destination: 'Архив' }];
  const choice = { ...projects, path: '' };
  // The refused save has already passed the stored rules to `onRules`, so the same choice goes
  // through the second time.
  await expect(world.change(save(anna), choice)).rejects.toThrow('Привязка изменилась на другом устройстве.');
  await world.change(save(anna), choice);
  expect(world.rules).toEqual([]);
});
