/*
 * Checks which signature a letter gets and what becomes of it when the settings or the sender
 * change. Each test sets up the shared `settings` and `groups`, then calls `compose` for a real
 * session joined to a real draft signature, with just the loading and the bridge faked. The
 * results are read from the session's draft.
 */
import { beforeEach, expect, test } from 'vitest';
import type { AccountGroup } from '../../../shared/accounts/account-group.ts';
import type { RevisedSignatureSettings, SignatureTemplate } from '../../../shared/compose/signature.ts';
import { createComposeDraft } from '../compose-draft.ts';
import { ComposeSession } from '../compose-session.ts';
import { createDraftSignature } from './draft-signature.ts';

const accounts = ['a', 'b'].map((id) => ({
  id,
  email: `${id}@example.test`,
  displayName: `Имя ${id}`,
  provider: 'custom' as const,
}));
/**
 * The first block mixes a known variable with an unknown one, which is expected to stay as
 * written. The other two depend on fields that an account may lack, and the spaces around the
 * title are expected to be trimmed.
 */
const template = (id: string): SignatureTemplate => ({
  id,
  name: id,
  blocks: [
    { type: 'text', text: `${id} {{displayName}} {{other}}`, style: 'normal' },
    { type: 'text', text: ' {{title}} ', style: 'bold' },
    { type: 'link', text: 'Сайт', href: '{{website}}' },
  ],
});
const group = (id: string, parentId: string | null, accountIds: string[]): AccountGroup => ({
  ...{ id, name: id, parentId, accountIds, emoji: '', color: '' },
});

/**
 * The fakes in `compose` read these variables when they are called, so a test has to set them
 * before it composes.
 */
let settings: RevisedSignatureSettings;
let groups: AccountGroup[];

beforeEach(() => {
  settings = { templates: [template('T1'), template('T2')], accounts: {}, groups: {}, revision: '1' };
  groups = [];
});

async function compose() {
  // The clock stands still and `after` never runs its callback, so nothing that the session puts
  // off happens during a test.
  const session = new ComposeSession(createComposeDraft(accounts, 'a'), undefined, {
    ...{ now: () => 0, after: () => () => {}, sharesDrafts: () => false, isSignedIn: () => true },
    bridge: () => ({
      saveDraft: () => Promise.reject(new Error('not here')),
      getSharedDraft: async () => undefined,
    }),
  });
  const signature = createDraftSignature(session, {
    load: async () => settings,
    accounts: () => accounts,
    groups: () => groups,
  });
  // Once this is done, the default signature, if there is one, is already in the draft.
  await signature.loadSettings();
  const text = () => {
    const [first] = session.get().draft.mailSignature?.blocks ?? [];
    return first?.type === 'text' ? first.text : undefined;
  };
  return { session, signature, text };
}

// The columns are the case, the template set for account `a`, the templates set for groups by id,
// and the template expected. In the second case `a` is in `inner`, which lies in `outer`, so T2 of
// `inner` wins over T1. In the fourth, Архив comes before Бюро by name, although it is listed
// after it.
test.each<[string, string | null | undefined, Record<string, string>, string | undefined]>([
  ['the account itself', 'T2', { inner: 'T1' }, 'T2'],
  ['the closest group', undefined, { outer: 'T1', inner: 'T2' }, 'T2'],
  ['a group above', undefined, { outer: 'T1' }, 'T1'],
  ['the first group by name', undefined, { Бюро: 'T1', Архив: 'T2' }, 'T2'],
  ['an account that wants none', null, { outer: 'T1' }, undefined],
])('a new letter gets the signature chosen by %s', async (_, templateId, ofGroups, expected) => {
  groups = [
    ...[group('outer', null, []), group('inner', 'outer', ['a'])],
    ...[group('Бюро', null, ['a']), group('Архив', null, ['a'])],
  ];
  // Undefined leaves the account without an entry, so its groups decide. Null makes an entry that
  // asks for no signature and overrules them.
  if (templateId !== undefined) {
    settings.accounts = { a: { templateId, title: '', website: '', personalUrl: '' } };
  }
  settings.groups = ofGroups;
  const { session, text } = await compose();
  expect(text()).toBe(expected && `${expected} Имя a {{other}}`);
  // The same object, not just an equal one: a default signature must not make an untouched letter
  // count as edited.
  expect(session.get().draft).toBe(session.get().baseline);
});

test('a signature leaves out variables that the account lacks', async () => {
  const { session, signature } = await compose();
  signature.choose('T1');
  // Account `a` has no title or website yet, so the bold block and the link drop out.
  expect(session.get().draft.mailSignature?.blocks).toHaveLength(1);
  settings = {
    ...settings,
    accounts: { a: { title: 'Куратор', website: 'https://x.org', personalUrl: '' } },
  };
  signature.settingsSaved(settings);
  expect(session.get().draft.mailSignature?.blocks.slice(1)).toEqual([
    { type: 'text', text: 'Куратор', style: 'bold' },
    { type: 'link', text: 'Сайт', href: 'https://x.org' },
  ]);
});

test('the chosen signature stays when the sender changes, unless its template is deleted', async () => {
  settings.groups = {};
  const { session, signature, text } = await compose();
  signature.choose('T2');
  signature.changeAccount('b');
  expect(text()).toBe('T2 Имя b {{other}}');
  // T2 was known before and is gone now, so the letter falls back to the default. There is none,
  // which leaves empty blocks and no `choice`.
  signature.settingsSaved({ ...settings, templates: [template('T1')] });
  expect(session.get().draft.mailSignature).toEqual({ blocks: [] });

  // This template is in neither the old nor the new settings, so it isn't taken for a deleted one.
  const foreign = {
    choice: 'elsewhere',
    blocks: [{ type: 'text', text: 'Чужая', style: 'normal' } as const],
  };
  session.edit({ mailSignature: foreign });
  signature.settingsSaved(settings);
  expect(session.get().draft.mailSignature).toBe(foreign);
});
