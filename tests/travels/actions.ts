import { randomUUID } from 'node:crypto';
import { accountImagePolicy } from '../../main/settings/image-policies.ts';
import { storedMailboxAppearance } from '../../main/settings/mailbox-appearances.ts';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { publicAccountGroups } from '../../shared/accounts/account-group.ts';
import type { AddressBookChange } from '../../shared/contacts/address-book.ts';
import { normalizeExternalImagePreferences } from '../../shared/mail/external-images.ts';
import type { NotificationPreferences } from '../../shared/notices/notification-preferences.ts';
import { MAX_SEARCHES } from '../../shared/search/saved-search.ts';
import type { MailDoors } from '../stand-ins/mail-doors.ts';
import type { UsedComputer } from './used-computer.ts';

type Occasion = {
  computer: UsedComputer;
  mailbox: MailAccount;
  /** Different for each step, so that everything made in it is unique. */
  number: number;
  passwords: MailDoors['passwords'];
  /** True until the computer has signed in for the first time. */
  isNew: boolean;
};
type Action = (occasion: Occasion) => Promise<unknown>;

const colour = (number: number) => `#${String(number).padStart(6, '0')}`;
const FOLDERS = ['Счета', 'Работа', '__proto__'];
const folder = (number: number) => FOLDERS[number % FOLDERS.length] ?? '';
const SENDERS = ['boris@mail.ru', 'shop@mail.ru'];
/** Computers make these settings with equal content, but each with ids of its own. */
const HABITUAL = /-a00[abc]-/g;
const habitualId = ({ name }: UsedComputer, number: number) =>
  `00000000-0000-4000-a00${name}-00000000000${number}`;
export const isHabitual = (text: string) => withoutMaker(text).includes('-a000-');
/** Returns a text in which the equal settings of all computers have the same ids. */
export const withoutMaker = (text: string) => text.replace(HABITUAL, '-a000-');

const one = <Value>(list: readonly Value[] | undefined, number: number): Value | undefined =>
  list?.[number % list.length];

const setPictures = async (
  { computer, mailbox: { id } }: Occasion,
  change: (policy: ReturnType<typeof normalizeExternalImagePreferences>) => object,
) => {
  const policy = normalizeExternalImagePreferences(accountImagePolicy(await computer.store.load(), id));
  return computer.program.setExternalImagePreferences({ accountId: id, ...policy, ...change(policy) });
};
const editCompose = async ({ computer: { program }, mailbox: { id } }: Occasion, change: object) =>
  program.saveComposePreferences({ ...(await program.getComposePreferences(id)), ...change });
const editRules = async (
  { computer }: Occasion,
  change: (rules: UsedComputer['rules']) => UsedComputer['rules'],
) => {
  const { program } = computer;
  computer.rules = await program.rules.save(change(await program.rules.read()));
};
const ruleFor = ({ mailbox }: Occasion, from: string) => {
  const rule = { id: randomUUID(), accountId: mailbox.id, from, subject: '', enabled: true };
  return { ...rule, action: 'read' as const };
};
const setNotices = async (
  { computer: { program } }: Occasion,
  change: (preferences: NotificationPreferences) => Partial<NotificationPreferences>,
) => {
  const preferences = await program.getNotificationPreferences();
  return program.setNotificationPreferences({ ...preferences, ...change(preferences) });
};
/** Only the answer may have been lost, so the person tries once more. */
const changeContacts = async (computer: UsedComputer, change: AddressBookChange) => {
  const attempt = () => computer.program.mutateAddressBook(change);
  computer.contacts = (await attempt().catch(attempt)).contacts;
};
const look = async ({ computer, mailbox }: Occasion, change: { name?: string; color?: string }) => {
  const { cloudConnection, id } = mailbox;
  const { program, store } = computer;
  const { name: displayName = mailbox.displayName, ...mark } = change;
  if (!cloudConnection) return program.updateAccount({ id, displayName, ...mark });
  const base = storedMailboxAppearance(await store.load(), id);
  return program.setMailboxAppearance({ accountId: id, appearance: change, base });
};

/** The person's actions at a computer, in one of its mailboxes. */
export const ACTIONS = {
  'marks a folder': ({ computer: { program }, mailbox: { id }, number }) =>
    program.setMailFolderAppearance({ accountId: id, path: folder(number), color: colour(number) }),
  'takes the mark off a folder': ({ computer: { program }, mailbox: { id }, number }) =>
    program.setMailFolderAppearance({ accountId: id, path: folder(number), color: '' }),
  async 'takes off all marks'({ computer: { program }, mailbox: { id } }) {
    for (const path of FOLDERS) await program.setMailFolderAppearance({ accountId: id, path, color: '' });
  },

  'makes the mailbox a favourite': ({ computer: { program }, mailbox: { id } }) =>
    program.setRailFavoriteAccounts({ accountId: id, favorite: true }),
  'drops a favourite': ({ computer: { program }, mailbox: { id } }) =>
    program.setRailFavoriteAccounts({ accountId: id, favorite: false }),

  'saves a search': ({ computer: { program }, number }) =>
    program.saveMailSearch({ name: `Поиск ${number}`, criteria: { folder: 'INBOX', query: `${number}` } }),
  'saves a search in the mailbox': ({ computer: { program }, mailbox: { id: accountId }, number }) =>
    program.saveMailSearch({
      name: `Поиск ${number}`,
      criteria: { folder: 'INBOX', query: `${number}`, accountId },
    }),
  async 'deletes a search'({ computer: { program, store }, number }) {
    const search = one((await store.load()).savedSearches, number);
    if (search) await program.removeMailSearch(search.id);
  },
  async 'saves a search anew'({ computer: { program, store }, mailbox: { id: accountId }, number }) {
    const search = one((await store.load()).savedSearches, number);
    if (!search) return;
    await program.removeMailSearch(search.id);
    const criteria = { folder: 'INBOX', query: `${number}`, ...(number % 2 && { accountId }) };
    await program.saveMailSearch({ name: search.name, criteria });
  },

  'makes a group': ({ computer: { program }, number }) =>
    program.saveAccountGroup({ name: `Группа ${number}`, parentId: null, accountIds: [] }),
  async 'renames a group'({ computer: { program, store }, number }) {
    const group = one(publicAccountGroups(await store.load()), number);
    if (group) await program.saveAccountGroup({ ...group, name: `Группа ${number}` });
  },
  async 'puts the mailbox into a group'({ computer: { program, store }, mailbox: { id }, number }) {
    const group = one(publicAccountGroups(await store.load()), number);
    if (group) await program.saveAccountGroup({ ...group, accountIds: [...group.accountIds, id] });
  },
  async 'puts a group into another'({ computer: { program, store }, number }) {
    const groups = publicAccountGroups(await store.load());
    const group = one(groups, number);
    const parentId = one(groups, number + 1)?.id ?? null;
    if (group && group.id !== parentId) await program.saveAccountGroup({ ...group, parentId });
  },
  /** Only the browser offers this. */
  async 'deletes a group'({ computer: { store }, number }) {
    await store.mutate((profile) => {
      const gone = one(publicAccountGroups(profile), number)?.id;
      profile.accountGroups = profile.accountGroups?.filter(({ id }) => id !== gone) ?? [];
    });
  },

  async 'makes a signature'({ computer: { program }, mailbox: { id }, number }) {
    const settings = await program.getSignatureSettings();
    const text = { type: 'text', text: `Анна ${number}`, style: 'normal' } as const;
    const template = { id: randomUUID(), name: 'Подпись', blocks: [text] };
    const choice = { templateId: template.id, title: '', website: '', personalUrl: '' };
    await program.saveSignatureSettings({
      ...settings,
      templates: [...settings.templates, template],
      accounts: { ...settings.accounts, ...(number % 2 && { [id]: choice }) },
    });
  },
  async 'rewrites a signature'({ computer: { program }, number }) {
    const settings = await program.getSignatureSettings();
    const rewritten = one(settings.templates, number);
    const text = { type: 'text', text: `Анна Иванова ${number}`, style: 'normal' } as const;
    const templates = settings.templates.map((template) =>
      template === rewritten ? { ...template, blocks: [text] } : template,
    );
    await program.saveSignatureSettings({ ...settings, templates });
  },
  async 'chooses a signature'({ computer: { program }, mailbox: { id }, number }) {
    const settings = await program.getSignatureSettings();
    const templateId = one(settings.templates, number)?.id;
    if (!templateId) return;
    const choice = { templateId, title: '', website: '', personalUrl: '' };
    await program.saveSignatureSettings({ ...settings, accounts: { ...settings.accounts, [id]: choice } });
  },
  async 'signs for a group'({ computer: { program, store }, number }) {
    const settings = await program.getSignatureSettings();
    const group = one(publicAccountGroups(await store.load()), number);
    const template = one(settings.templates, number);
    if (!group || !template) return;
    const groups = { ...settings.groups, [group.id]: template.id };
    await program.saveSignatureSettings({ ...settings, groups });
  },
  async 'deletes a signature'({ computer: { program }, number }) {
    const settings = await program.getSignatureSettings();
    const gone = one(settings.templates, number)?.id;
    await program.saveSignatureSettings({
      ...settings,
      templates: settings.templates.filter(({ id }) => id !== gone),
      accounts: Object.fromEntries(
        Object.entries(settings.accounts).filter(([, { templateId }]) => templateId !== gone),
      ),
      groups: Object.fromEntries(Object.entries(settings.groups).filter(([, id]) => id !== gone)),
    });
  },

  'writes a plain signature': (occasion) => editCompose(occasion, { signature: `Анна ${occasion.number}` }),
  async 'makes a letter template'(occasion) {
    const { templates } = await occasion.computer.program.getComposePreferences(occasion.mailbox.id);
    const template = { id: randomUUID(), name: 'Ответ', subject: '', text: `Ответ ${occasion.number}` };
    await editCompose(occasion, { templates: [...templates, template] });
  },
  async 'deletes a letter template'(occasion) {
    const { templates } = await occasion.computer.program.getComposePreferences(occasion.mailbox.id);
    await editCompose(occasion, { templates: templates.slice(1) });
  },

  'trusts a sender': (occasion) =>
    setPictures(occasion, ({ senders }) => ({
      mode: 'trusted',
      senders: [...senders, one(SENDERS, occasion.number)],
    })),
  'trusts a sender no more': (occasion) =>
    setPictures(occasion, ({ senders }) => ({
      senders: senders.filter((sender) => sender !== one(SENDERS, occasion.number)),
    })),

  'makes a rule': (occasion) =>
    editRules(occasion, (rules) => [...rules, ruleFor(occasion, `${occasion.number}@mail.ru`)]),
  'makes several rules': (occasion) =>
    editRules(occasion, (rules) => [
      ...rules,
      ...['a', 'b', 'c'].map((name) => ruleFor(occasion, `${name}${occasion.number}@mail.ru`)),
    ]),
  'deletes a rule': (occasion) => editRules(occasion, (rules) => rules.toSpliced(occasion.number % 3, 1)),
  'moves a rule to the top': (occasion) =>
    editRules(occasion, (rules) => {
      const moved = one(rules, occasion.number);
      return moved ? [moved, ...rules.filter((rule) => rule !== moved)] : rules;
    }),

  'wants notices of the mailbox': (occasion) =>
    setNotices(occasion, ({ accountIds }) => ({ accountIds: [...accountIds, occasion.mailbox.id] })),
  'wants no notices of the mailbox': (occasion) =>
    setNotices(occasion, ({ accountIds }) => ({
      accountIds: accountIds.filter((id) => id !== occasion.mailbox.id),
    })),
  'sets the quiet time': (occasion) =>
    setNotices(occasion, () => ({
      quietStart: `${10 + Math.floor(occasion.number / 10)}:0${occasion.number % 10}`,
    })),

  /** Fills the lists to one or two below their limits, with the same entries on every new computer. */
  async 'has long had full lists'(occasion) {
    const { computer, mailbox, isNew } = occasion;
    if (!isNew) return;
    const { program, store } = computer;
    const numbers = (count: number) => Array.from({ length: count }, (_, index) => `${1000 + index}`);
    const idOf = (number: string) => `00000000-0000-4000-9000-${mailbox.email.length}000000${number}`;
    await setPictures(occasion, ({ senders }) => ({
      mode: 'trusted',
      senders: [...new Set([...numbers(39).map((number) => `${number}@mail.ru`), ...senders])],
    }));
    const { templates } = await program.getComposePreferences(mailbox.id);
    const kept = numbers(19).map((text) => ({ id: idOf(text), name: 'Ответ', subject: '', text }));
    const others = templates.filter(({ id }) => !kept.some((template) => template.id === id));
    await editCompose(occasion, { templates: [...kept, ...others] });
    await editRules(occasion, (rules) => [
      ...rules.filter(({ id }) => !numbers(24).map(idOf).includes(id)),
      ...numbers(24).map((number) => {
        const rule = { id: idOf(number), accountId: mailbox.id, from: `${number}@mail.ru`, subject: '' };
        return { ...rule, enabled: true, action: 'read' as const };
      }),
    ]);
    await store.mutate((profile) => {
      const { savedSearches = [] } = profile;
      const known = new Set(savedSearches.map(({ id }) => id));
      const more = numbers(14).map((query) => {
        const criteria = { folder: 'INBOX', query, accountId: mailbox.id };
        return { id: idOf(query), name: `Поиск ${query} ${mailbox.email}`, criteria };
      });
      profile.savedSearches = [...savedSearches, ...more.filter(({ id }) => !known.has(id))].slice(0, 30);
    });
  },

  /** Somebody who sets up each new computer in the same way by hand. */
  async 'sets it up as usual'(occasion) {
    const { computer, mailbox, isNew } = occasion;
    const { store, program } = computer;
    const { accountGroups = [] } = await store.load();
    const [home = '', parents = '', signature = '', search = '', template = '', rule = ''] = [
      1, 2, 3, 4, 5, 6,
    ].map((number) => habitualId(computer, number));
    if (!isNew || accountGroups.some(({ id }) => id === home)) return;
    await store.mutate((profile) => {
      profile.accountGroups = [
        ...accountGroups,
        { id: home, name: 'Дом', parentId: null, accountIds: [] },
        { id: parents, name: 'Родители', parentId: home, accountIds: [] },
      ];
      const criteria = { folder: 'INBOX', query: 'дом', groupId: home };
      const searches = (profile.savedSearches ?? []).slice(0, MAX_SEARCHES - 1);
      profile.savedSearches = [...searches, { id: search, name: 'Дом', criteria }];
    });
    const { templates, groups, ...others } = await program.getSignatureSettings();
    const blocks = [{ type: 'text', text: 'Ваша Анна', style: 'normal' } as const];
    await program.saveSignatureSettings({
      ...others,
      templates: [...templates, { id: signature, name: 'Дом', blocks }],
      groups: { ...groups, [home]: signature },
    });
    const preferences = await program.getComposePreferences(mailbox.id);
    const thanks = { id: template, name: 'Спасибо', subject: '', text: 'Спасибо' };
    await editCompose(occasion, { templates: [...preferences.templates, thanks].slice(-20) });
    const read = { subject: '', enabled: true, action: 'read' } as const;
    await editRules(occasion, (rules) => [
      ...rules,
      { id: rule, accountId: mailbox.id, from: 'дом@mail.ru', ...read },
    ]);
  },

  'chooses a theme': ({ computer: { program }, number }) =>
    program.setAppearance({ preferences: { theme: number % 2 ? 'dark' : 'gray' } }),

  async 'notes a contact'({ computer, number }) {
    const syncOwner = (await computer.store.load()).sync?.userId ?? '';
    const contact = { id: randomUUID(), name: `Борис ${number}`, email: `${number}@mail.ru` };
    const change = { kind: 'save-contact', syncOwner, contact, base: null } as const;
    await changeContacts(computer, change);
  },
  async 'deletes a contact'({ computer, number }) {
    const { store, contacts } = computer;
    const syncOwner = (await store.load()).sync?.userId ?? '';
    const base = one(contacts, number);
    if (!base) return;
    await changeContacts(computer, { kind: 'delete-contact', syncOwner, base });
  },

  'renames the mailbox': (occasion) => look(occasion, { name: `Анна ${occasion.number}` }),
  'colours the mailbox': (occasion) => look(occasion, { color: colour(occasion.number) }),

  async 'changes the password'({
    computer: { program },
    mailbox: { id, email, cloudConnection },
    number,
    passwords,
  }) {
    passwords[email] = `пароль ${number}`;
    if (!cloudConnection) await program.updateAccount({ id, password: `пароль ${number}` });
  },
  async 'changes the password elsewhere'({ mailbox: { email }, number, passwords }) {
    passwords[email] = `новый ${number}`;
  },
  async 'enters the present password'({ computer: { program }, mailbox: { id, email }, passwords }) {
    await program.updateAccount({ id, password: passwords[email] ?? '' });
  },
} satisfies Record<string, Action>;
