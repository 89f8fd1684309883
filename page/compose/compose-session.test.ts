import { beforeEach, expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import type { DraftInput, PublicDraft, SendMessageInput } from '../../shared/compose/draft.ts';
import { listedMessage } from '../testing/listed-message.ts';
import { VirtualTime } from '../testing/virtual-time.ts';
import { type ComposeBridge, createComposeActions } from './compose-actions.ts';
import { createComposeDraft } from './compose-draft.ts';
import { ComposeSession } from './compose-session.ts';
import { createSourceAttachments } from './source-attachments.ts';

const account = {
  id: 'a',
  email: 'anna@example.test',
  displayName: 'Анна',
  provider: 'custom',
  sharedScheduling: true,
} as const;
const stored: PublicDraft = {
  id: 'draft-1',
  accountId: 'a',
  to: 'boris@example.org',
  cc: '',
  bcc: '',
  subject: 'Смета',
  text: 'Текст',
  updatedAt: '',
  attachments: [],
};
const DELIVERED = { messageId: '<1@x>', accepted: [], rejected: [], sentCopySaved: true };
const conflict = () => ({ name: 'VelmoraDraftError', code: 'draft_conflict', message: 'Изменён.' });

let time: VirtualTime;
let calls: [string, unknown][];
let saves: DraftInput[];
let bridge: ComposeBridge;
let answers: boolean[];
let outcome: string | undefined;
let isSignedIn: boolean;

beforeEach(() => {
  time = new VirtualTime();
  calls = [];
  saves = [];
  answers = [];
  outcome = undefined;
  isSignedIn = true;
  bridge = {
    saveDraft: async (input) => {
      saves.push(input);
      const forwarded = (input.forward?.indices ?? []).map((index) => `from-${index}`);
      return {
        ...stored,
        id: String(input.id),
        attachments: [...(input.attachmentIds ?? []), ...forwarded].map((id) => ({
          id,
          filename: id,
          size: 1,
        })),
        ...(input.shared && { shared: true, revision: (input.revision ?? 0) + 1 }),
      };
    },
    sendMessage: vi.fn(async (_input: SendMessageInput) => DELIVERED),
    scheduleDraft: vi.fn(async () => undefined),
    selectAttachments: async () => [],
    releaseAttachments: async (ids) => void calls.push(['release', ids]),
    deleteDraft: async (input) => void calls.push(['delete', input]),
    getSharedDraft: async () => stored,
  };
});

type Options = { draft?: PublicDraft; shares?: boolean; forwards?: number; fileSize?: number };

function compose({ draft, shares = false, forwards = 0, fileSize = 1 }: Options = {}) {
  const message = {
    ...listedMessage(5),
    text: 'Текст',
    replyTo: [],
    references: [],
    inReplyTo: '',
    attachments: Array.from({ length: forwards }, (_, index) => ({
      index,
      filename: `${index}.pdf`,
      contentType: '',
      size: fileSize,
    })),
  };
  const action = forwards ? ({ mode: 'forward', message } as const) : undefined;
  const session = new ComposeSession(createComposeDraft([account], 'a', draft, action), draft, {
    now: () => time.now,
    after: time.after,
    bridge: () => bridge,
    sharesDrafts: () => shares,
    isSignedIn: () => isSignedIn,
  });
  const sources = action && createSourceAttachments(message, session);
  const actions = createComposeActions(session, {
    bridge: () => bridge,
    accounts: () => [account],
    confirm: async () => answers.shift() ?? false,
    now: () => time.now,
    sources,
    onClose: () => {
      outcome = 'closed';
    },
    onSaved: (notice = 'saved') => {
      outcome = notice;
    },
  });
  return { session, actions, sources };
}

test('a letter is saved soon after the last key, and every second during longer typing', async () => {
  const { session } = compose();
  session.edit({ text: 'П' });
  await time.pass(649);
  expect(saves).toEqual([]);
  await time.pass(1);
  expect(saves).toMatchObject([{ text: 'П', id: session.id, attachmentIds: [] }]);

  session.edit({ text: 'П' });
  await time.pass(5000);
  expect(saves).toHaveLength(1);

  for (let typed = 0; typed < 30; typed += 1) {
    session.edit({ text: 'П'.repeat(typed + 2) });
    await time.pass(100);
  }
  expect(saves.length).toBeGreaterThanOrEqual(4);
  expect(saves.at(-1)?.text?.length).toBeGreaterThan(20);
});

test('an opened letter without edits is not saved, even if a signature was added', async () => {
  const { session, actions } = compose({ forwards: 1 });
  session.complete({ mailSignature: { blocks: [] } });
  await time.pass(5000);
  expect(saves).toEqual([]);
  expect(session.holdsWindow()).toBe(false);
  await actions.close();
  expect([saves.length, outcome]).toEqual([0, 'closed']);
});

test('a failed save is reported, and the next edit saves again', async () => {
  const { session } = compose();
  const save = bridge.saveDraft;
  bridge.saveDraft = async () => {
    throw new Error('Диск заполнен.');
  };
  session.edit({ text: 'один' });
  await time.pass(700);
  expect(session.get().error).toBe('Не удалось сохранить черновик. Диск заполнен.');
  bridge.saveDraft = save;
  await time.pass(5000);
  expect(saves).toEqual([]);
  session.edit({ text: 'два' });
  await time.pass(700);
  expect(saves).toHaveLength(1);
  expect(session.get()).toMatchObject({ error: '', isSaved: true, isAutosaving: false });
});

test('the error about an attachment stays when earlier text is saved', async () => {
  const { session, actions } = compose();
  bridge.selectAttachments = async () => {
    throw new Error('Окно выбора файла недоступно.');
  };
  session.edit({ text: 'один' });
  await actions.attachFiles();
  await time.pass(700);
  expect(saves).toHaveLength(1);
  expect(session.get().error).toBe('Окно выбора файла недоступно.');
  session.edit({ text: 'два' });
  await time.pass(700);
  expect(session.get().error).toBe('');
});

test('sending waits for a running save, and sends the whole letter once', async () => {
  const { session, actions } = compose();
  const saved = Promise.withResolvers<PublicDraft>();
  bridge.saveDraft = () => saved.promise;
  let isShownAsSaving: boolean | undefined;
  vi.mocked(bridge.sendMessage).mockImplementationOnce(async () => {
    isShownAsSaving = session.get().isAutosaving;
    return DELIVERED;
  });
  session.edit({ text: 'один', to: 'boris@example.org' });
  await time.pass(700);
  session.edit({ text: 'один два' });
  const sending = [actions.send(), actions.send()];
  await time.pass(5000);
  expect(bridge.sendMessage).not.toHaveBeenCalled();
  saved.resolve(stored);
  await Promise.all(sending);
  expect(vi.mocked(bridge.sendMessage).mock.calls).toMatchObject([
    [{ text: 'один два', draftId: session.id }],
  ]);
  expect(isShownAsSaving).toBe(false);
  await time.pass(5000);
  expect(outcome).toBe('Письмо отправлено');
});

test('a letter is saved before it leaves, and a refused one is kept', async () => {
  const { session, actions } = compose();
  vi.mocked(bridge.sendMessage).mockRejectedValueOnce(new Error('Сервер не принял получателей.'));
  session.edit({ to: 'nobody@example.org' });
  await actions.send();
  expect(saves).toMatchObject([{ id: session.id, to: 'nobody@example.org' }]);
  expect(vi.mocked(bridge.sendMessage).mock.calls).toMatchObject([[{ draftId: session.id }]]);
  await time.pass(700);
  expect(session.get().error).toBe('Сервер не принял получателей.');
  vi.mocked(bridge.sendMessage).mockResolvedValueOnce({ ...DELIVERED, rejected: ['vera@example.org'] });
  await actions.send();
  expect(outcome).toBe(
    'Письмо отправлено. Сервер отклонил получателей: vera@example.org. Остальным письмо уже отправлено.',
  );
});

test('a letter that may have arrived is sent again only when the user says so', async () => {
  const { actions } = compose({ draft: stored });
  const failure = { name: 'VelmoraDraftError', code: 'mail_delivery_unconfirmed', message: 'Проверьте.' };
  vi.mocked(bridge.sendMessage).mockRejectedValueOnce(failure);
  await actions.send();
  await actions.send();
  expect(bridge.sendMessage).toHaveBeenCalledTimes(1);
  answers = [true];
  await actions.send();
  expect(bridge.sendMessage).toHaveBeenCalledTimes(2);

  const later = compose({ draft: stored }).actions;
  vi.mocked(bridge.scheduleDraft).mockRejectedValueOnce(failure);
  await later.schedule('2100-01-01T10:00', true);
  answers = [true];
  await later.schedule('2100-01-01T10:00', true);
  expect(vi.mocked(bridge.scheduleDraft)).toHaveBeenLastCalledWith(
    expect.objectContaining({ isRepeated: true }),
  );
});

test('a letter that another computer was sending is not called sent because its draft is gone', async () => {
  const { session, actions } = compose({ draft: { ...stored, shared: true, revision: 1 } });
  vi.mocked(bridge.sendMessage).mockRejectedValueOnce({ name: 'VelmoraDraftError', code: 'draft_sending' });
  await actions.send();
  expect(session.get().sharedState).toBe('sending');
  bridge.getSharedDraft = async () => undefined;
  await actions.reload();
  expect(outcome).toBe('Черновика больше нет. Проверьте папку «Отправленные».');
});

test('a letter sent by another computer is reported as sent', async () => {
  const sent = () => ({ name: 'VelmoraDraftError', code: 'draft_sent', message: 'Письмо отправлено.' });
  const draft = { ...stored, shared: true, revision: 1 } as const;
  const { actions } = compose({ draft, shares: true });
  bridge.scheduleDraft = () => Promise.reject(sent());
  await actions.schedule('2100-01-01T10:00', true);
  expect(outcome).toBe('Письмо отправлено');
});

test('a forwarded letter takes its attachments along, but is saved only after a change', async () => {
  await compose({ forwards: 22 }).actions.close();
  expect([outcome, saves]).toEqual(['closed', []]);
  const { session, actions } = compose({ forwards: 2 });
  session.edit({ to: 'vera@example.org' });
  await actions.close();
  expect(saves.at(-1)).toMatchObject({ to: 'vera@example.org', forward: { indices: [0, 1] } });
});

const TOO_MUCH = 'К письму можно прикрепить до 20 файлов общим размером до 20 МБ.';

test.each([
  { forwards: 22, fileSize: 1, picked: 0, spare: [3, 21] },
  { forwards: 6, fileSize: 5 * 1024 * 1024, picked: 0, spare: [0, 2] },
  { forwards: 20, fileSize: 1, picked: 1, spare: [7] },
])(
  'a forward with more files than a letter can take waits until the user has chosen: $forwards of $fileSize bytes',
  async ({ picked, spare, ...files }) => {
    const { session, actions, sources } = compose(files);
    session.edit({
      to: 'vera@example.org',
      attachments: Array.from({ length: picked }, () => ({ id: 'picked', filename: 'план.pdf', size: 1 })),
    });
    const schedule = () => actions.schedule('2100-01-01T10:00', true);
    for (const action of [actions.send, schedule, actions.attachChosen, actions.saveDraft]) {
      await action();
      expect(session.get().error).toBe(TOO_MUCH);
    }
    expect([outcome, sources?.get().chosen.size]).toEqual([undefined, files.forwards]);
    // Only the text was saved. No file was fetched.
    expect(saves.map(({ to, forward }) => [to, forward])).toEqual([['vera@example.org', undefined]]);

    for (const index of spare) sources?.toggle(index);
    await actions.send();
    expect(outcome).toBe('Письмо отправлено');
    expect(vi.mocked(bridge.sendMessage).mock.calls[0]?.[0].attachmentIds).toHaveLength(
      files.forwards + picked - spare.length,
    );
  },
);

test('after a conflict, the files of a forward can still be chosen in its copy', async () => {
  const { session, actions, sources } = compose({ forwards: 21, shares: true });
  const save = bridge.saveDraft;
  bridge.saveDraft = () => Promise.reject(conflict());
  session.edit({ text: 'Моё' });
  await time.pass(700);
  bridge.saveDraft = save;
  await actions.saveCopy();
  expect([outcome, session.get().error]).toEqual([undefined, TOO_MUCH]);
  sources?.toggle(0);
  await actions.saveDraft();
  const [copy, ...later] = saves;
  expect(copy).toMatchObject({ text: 'Моё', copyFrom: {} });
  expect(later).toMatchObject([{ id: copy?.id, forward: { indices: { length: 20 } } }]);
});

test('ticked attachments of a forwarded letter are attached once, and offered again when removed', async () => {
  const { session, actions, sources } = compose({ forwards: 3 });
  const offered = () => sources?.offered(session.get().draft).map(({ index }) => index);
  sources?.toggle(1);
  await actions.attachChosen();
  expect(saves[0]?.forward).toMatchObject({ source: { uid: 5 }, indices: [0, 2] });
  expect(offered()).toEqual([1]);
  actions.removeAttachment('from-2');
  expect(offered()).toEqual([1, 2]);
  sources?.toggle(1);
  await actions.send();
  expect(vi.mocked(bridge.sendMessage).mock.calls[0]?.[0].attachmentIds).toEqual(['from-0', 'from-1']);
});

test('files beyond the limits of a letter are released', async () => {
  const { session, actions } = compose();
  const pick = (count: number, size: number) => async () =>
    Array.from({ length: count }, (_, index) => ({ id: `${count}-${index}`, filename: 'f', size }));
  bridge.selectAttachments = pick(20, 1024 * 1024);
  await actions.attachFiles();
  expect(session.get().draft.attachments).toHaveLength(20);
  bridge.selectAttachments = pick(1, 0);
  await actions.attachFiles();
  expect(session.get().draft.attachments).toHaveLength(20);
  expect(session.get().error).toBe(TOO_MUCH);
  expect(calls).toEqual([['release', ['1-0']]]);
  actions.removeAttachment('20-0');
  await time.pass(700);
  expect(session.get().error).toBe('');
});

test('closing saves the text, and asks first if that is impossible', async () => {
  const { session, actions } = compose({ draft: stored });
  session.edit({ subject: 'Смета 2' });
  bridge.saveDraft = async () => {
    throw new Error('Диск заполнен.');
  };
  await actions.close();
  expect([outcome, session.get().error]).toEqual([undefined, 'Диск заполнен.']);
  answers = [true];
  await actions.close();
  expect(outcome).toBe('saved');

  const untouched = compose();
  await untouched.actions.close();
  expect(outcome).toBe('closed');
});

test('the window stays open until the last words are saved', async () => {
  const { session } = compose();
  session.edit({ text: 'последние слова' });
  expect(session.holdsWindow()).toBe(true);
  await time.pass(0);
  expect(saves).toHaveLength(1);
  expect(session.holdsWindow()).toBe(false);
});

test('a draft changed on another device locks the composer until it is reloaded or copied', async () => {
  const { session, actions } = compose({ draft: { ...stored, shared: true, revision: 4 } });
  const save = bridge.saveDraft;
  bridge.saveDraft = () => Promise.reject(conflict());
  session.edit({ subject: 'Моя' });
  await time.pass(700);
  expect(session.get()).toMatchObject({ sharedState: 'conflict', error: '' });
  await actions.send();
  expect(bridge.sendMessage).not.toHaveBeenCalled();
  expect(session.holdsWindow()).toBe(true);

  bridge.saveDraft = save;
  bridge.getSharedDraft = async () => ({ ...stored, subject: 'Чужая', shared: true, revision: 7 });
  answers = [true];
  await actions.reload();
  expect(session.get()).toMatchObject({ sharedState: undefined, draft: { subject: 'Чужая' } });
  // The refused text was a separate draft, which goes because the user has given it up.
  const [refused] = saves.splice(0);
  expect(refused).toMatchObject({ subject: 'Моя', copyFrom: { id: stored.id } });
  expect(calls).toEqual([['delete', { id: refused?.id, revision: 1 }]]);
  session.edit({ subject: 'Общая' });
  await actions.saveDraft();
  expect(saves).toMatchObject([{ shared: true, revision: 7, subject: 'Общая' }]);
});

test.each([
  { typed: '', text: 'Дописано там' },
  { typed: 'Дописано здесь', text: 'Дописано здесь' },
])(
  'an opened draft has what another device saved meanwhile, unless one types at once: $text',
  async (each) => {
    const { session } = compose({ draft: { ...stored, shared: true, revision: 4 } });
    bridge.getSharedDraft = async () => ({ ...stored, text: 'Дописано там', shared: true, revision: 5 });
    const caughtUp = session.catchUp();
    if (each.typed) session.edit({ text: each.typed });
    await caughtUp;
    expect(session.get()).toMatchObject({ draft: { text: each.text }, revision: each.typed ? 4 : 5 });
  },
);

test('a draft that moves to the service while it is open is saved there, and scheduled only with consent', async () => {
  const save = bridge.saveDraft;
  bridge.saveDraft = (input) => save({ revision: 1, ...input, shared: true });
  const { session } = compose({ draft: stored, shares: true });
  session.edit({ subject: 'Дальше' });
  await time.pass(700);
  expect(saves).toMatchObject([{ shared: true, revision: 1, subject: 'Дальше' }]);
  expect(session.get()).toMatchObject({ shared: true, revision: 2, sharedState: undefined });

  const scheduled = compose({ draft: stored, shares: true });
  await scheduled.actions.schedule('2100-01-01T10:00', false);
  expect(scheduled.session.get().error).toBe('Подтвердите отправку через Velmora Sync.');
  expect(bridge.scheduleDraft).not.toHaveBeenCalled();
});

test('an unchanged shared draft is scheduled without another save', async () => {
  await compose({ draft: { ...stored, shared: true, revision: 1 } }).actions.schedule(
    '2100-01-01T10:00',
    true,
  );
  expect(bridge.scheduleDraft).toHaveBeenCalledOnce();
  expect(saves).toEqual([]);
});

test('a draft on its way to the service is scheduled only with consent', async () => {
  const { session, actions } = compose({ draft: { ...stored, isOnItsWay: true } });
  const keep = bridge.saveDraft;
  bridge.saveDraft = async (input) => ({ ...(await keep(input)), isOnItsWay: true });
  await actions.schedule('2100-01-01T10:00', false);
  expect(session.get().error).toBe('Подтвердите отправку через Velmora Sync.');
  await actions.schedule('2100-01-01T10:00', true);
  expect(bridge.scheduleDraft).toHaveBeenCalledOnce();
});

test('a letter scheduled for the hour skipped in spring is sent one hour later', async () => {
  const browser = cdp() as unknown as { send(method: string, input: object): Promise<unknown> };
  await browser.send('Emulation.setTimezoneOverride', { timezoneId: 'Europe/Berlin' });
  try {
    await compose({ draft: stored }).actions.schedule('2030-03-31T02:30', false);
    expect(bridge.scheduleDraft).toHaveBeenCalledWith({ id: 'draft-1', sendAt: '2030-03-31T01:30:00.000Z' });
    expect(outcome).toContain('03:30');
  } finally {
    await browser.send('Emulation.setTimezoneOverride', { timezoneId: '' });
  }
});

test('signing out while writing keeps the text on this computer', async () => {
  const { session } = compose({ draft: { ...stored, shared: true, revision: 4 } });
  isSignedIn = false;
  session.edit({ subject: 'Без сети' });
  await time.pass(700);
  expect(saves).toMatchObject([{ id: 'draft-1', subject: 'Без сети' }]);
  expect(saves[0]).not.toHaveProperty('shared');
});

test('a draft with an unconfirmed delivery stays locked until it is deleted', async () => {
  const { session, actions } = compose({
    draft: { ...stored, shared: true, revision: 4, deliveryUnknown: true, sendOperationId: 'send-1' },
  });
  bridge.getSharedDraft = async () => ({ ...stored, shared: true, revision: 5, sendOperationId: 'send-1' });
  await actions.reload();
  expect(session.get().sharedState).toBe('deliveryUnknown');
  answers = [true];
  await actions.deleteDraft();
  expect(calls).toEqual([['delete', { id: 'draft-1', revision: 5, operationId: 'send-1' }]]);
  expect(outcome).toBe('Черновик удалён');
});

test('a conflict found while somebody types locks the composer only when they pause', async () => {
  const { session } = compose({ draft: { ...stored, shared: true, revision: 1 }, shares: true });
  bridge.saveDraft = () => Promise.reject(conflict());
  for (let typed = 1; typed <= 12; typed += 1) {
    session.edit({ text: 'Т'.repeat(typed) });
    await time.pass(150);
    expect(session.get().sharedState).toBeUndefined();
  }
  await time.pass(700);
  expect(session.get()).toMatchObject({ sharedState: 'conflict', draft: { text: 'Т'.repeat(12) } });
});
