import { expect, test } from 'vitest';
import { createProfileInMemory } from '../../../tests/profile-in-memory.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { testDraft } from '../../../tests/test-draft.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { createComposePreferences, rememberRecipients } from './compose-preferences.ts';
import { keepSignatureImages, readDraftSignature } from './draft-signature.ts';
import { createMailSignatures } from './mail-signatures.ts';

const account = testAccount({ email: 'anna@velmora.test', password: 'p' }, { host: 'localhost', port: 1 });
const textBlock = (text: string) => ({ type: 'text', text, style: 'normal' }) as const;
const template = { id: '1', name: 'Ответ', subject: 'Спасибо\n', text: 'Добрый день!' };

test('saving templates keeps the remembered recipients, and the other way round', async () => {
  const profile = createProfileInMemory({ accounts: [account] });
  const preferences = createComposePreferences(profile);
  await profile.mutate((document) => {
    rememberRecipients(document, account.id, ['old@velmora.test', 'Boris@velmora.test']);
    rememberRecipients(document, account.id, ['boris@velmora.test', 'no address', 'a@.test']);
  });
  const saved = await preferences.saveComposePreferences({
    accountId: account.id,
    signature: ' Анна ',
    templates: [template],
    recipients: [],
  });
  expect(saved).toEqual({
    accountId: account.id,
    signature: 'Анна',
    templates: [{ ...template, subject: 'Спасибо' }],
    recipients: ['boris@velmora.test', 'old@velmora.test'],
  });
  await preferences.clearRecipientHistory(account.id);
  expect(await preferences.getComposePreferences(account.id)).toEqual({ ...saved, recipients: [] });
});

test.each([
  [{ name: '  ' }, 'Проверьте название и тему шаблона.'],
  [{ subject: 'a\nb' }, 'Проверьте название и тему шаблона.'],
  [{ name: 'я'.repeat(81) }, 'Некорректное поле: название шаблона'],
])('a template with %j is refused', async (changes, message) => {
  const profile = createProfileInMemory({ accounts: [account] });
  const input = {
    accountId: account.id,
    signature: '',
    recipients: [],
    templates: [{ ...template, ...changes }],
  };
  await expect(createComposePreferences(profile).saveComposePreferences(input)).rejects.toThrow(message);
});

test('signatures changed elsewhere are not overwritten, and those of removed accounts are refused', async () => {
  const profile = createProfileInMemory({ accounts: [account] });
  const signatures = createMailSignatures(profile);
  const fields = { title: 'Дизайнер', website: '', personalUrl: '' };
  const shown = await signatures.getSignatureSettings();
  const saved = await signatures.saveSignatureSettings({ ...shown, accounts: { [account.id]: fields } });
  await expect(signatures.saveSignatureSettings(shown)).rejects.toThrow('Настройки подписей изменились.');

  await profile.mutate((document) => {
    document.accounts = [];
  });
  const { revision, accounts } = await signatures.getSignatureSettings();
  expect(accounts).toEqual({});
  await expect(signatures.saveSignatureSettings({ ...saved, revision })).rejects.toThrow(
    'Обновите список аккаунтов',
  );
});

test('a chosen signature that is not here counts as not chosen, and saving others keeps the choice', async () => {
  const fields = { title: 'Дизайнер', website: '', personalUrl: '' };
  const templateId = '11111111-1111-4111-8111-111111111111';
  const accounts = { [account.id]: { ...fields, templateId } };
  const accountGroups = [{ id: templateId, name: 'Работа', parentId: null, accountIds: [account.id] }];
  const mailSignatures = { templates: [], accounts, groups: { [templateId]: templateId } };
  const profile = createProfileInMemory({ accounts: [account], accountGroups, mailSignatures });
  const signatures = createMailSignatures(profile);
  const shown = await signatures.getSignatureSettings();
  expect(shown).toMatchObject({ accounts: { [account.id]: fields }, groups: {} });
  expect(shown.accounts[account.id]).not.toHaveProperty('templateId');

  // Its text may still be on the way from another computer.
  const other = { id: '22222222-2222-4222-8222-222222222222', name: 'Личная', blocks: [textBlock('Анна')] };
  const saved = await signatures.saveSignatureSettings({ ...shown, templates: [other] });
  expect((await profile.load()).mailSignatures).toEqual({ ...mailSignatures, templates: [other] });
  const own = { [account.id]: { ...fields, templateId: other.id } };
  await signatures.saveSignatureSettings({ ...saved, accounts: own });
  expect((await profile.load()).mailSignatures?.accounts).toEqual(own);
});

test('a picture in the signatures of two drafts is stored once, and deleted with the last one', async () => {
  const { mutate, load } = createProfileInMemory();
  const image = { type: 'image', mimeType: 'image/png', content: 'iVBORw0KGgo=', alt: '' } as const;
  const mailSignature = { blocks: [image] };
  const change = (changes: Partial<ProfileDocument>) =>
    mutate((profile) => {
      Object.assign(profile, changes);
      keepSignatureImages(profile);
    });
  const images = async () => Object.values((await load()).draftSignatureImages ?? {});
  await change({
    drafts: [testDraft('a', { mailSignature })],
    draftRecovery: [testDraft('b', { mailSignature })],
  });
  const { drafts = [], ...profile } = await load();
  expect(JSON.stringify(drafts)).not.toContain(image.content);
  expect(readDraftSignature(profile, drafts[0]?.mailSignature)).toEqual({ mailSignature });
  await change({ drafts: [] });
  expect(await images()).toEqual([image.content]);
  await change({ draftRecovery: [] });
  expect(await images()).toEqual([]);
});
