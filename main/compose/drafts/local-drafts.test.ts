/*
 * Runs the local drafts, their attachments and the sending of letters against a real temporary
 * folder, a profile in memory and a scripted mail server. The variables below stand for the
 * outside world: tests change them while a program runs, and the fakes read them at each call.
 * Calling `startProgram` again stands for a restart, because the new objects share only the folder
 * and the profile with the earlier ones. Outgoing letters collect in `sent`, and copies that reach
 * the server in `sentFolder`.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import {
  type DraftInput,
  MAX_ATTACHMENT_BYTES,
  type SendMessageInput,
} from '../../../shared/compose/draft.ts';
import { createProfileInMemory } from '../../../tests/profile-in-memory.ts';
import { testAccount } from '../../../tests/test-account.ts';
import type { Delivery, OutgoingMessage, SentCopy } from '../../mail/access/mail-access.ts';
import { UnconfirmedDelivery } from '../../mail/smtp/smtp-send-error.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import { createLetterAttachments } from '../sending/letter-attachments.ts';
import { createDraftAttachmentStore, unreadableFile } from './draft-attachments.ts';
import { createLetterTurns } from './letter-turns.ts';
import { createLocalDrafts } from './local-drafts.ts';

const account = testAccount({ email: 'anna@velmora.test', password: 'p' }, { host: 'localhost', port: 1 });
const letter = { accountId: account.id, to: 'boris@velmora.test', subject: 'Смета', text: 'Во вложении' };
const DELIVERED: Delivery = {
  messageId: '<1@x>',
  accepted: ['boris@velmora.test'],
  rejected: [],
  sentCopySaved: true,
};
const ASKS_TO_LOOK =
  'Прошлая отправка не подтверждена. Письмо могло уйти, даже если его нет в папке «Отправленные».';

let folder: string;
let profile: ReturnType<typeof createProfileInMemory>;
let isDiskFull: boolean;
/** True while another program locks the file. */
let isFileHeld: boolean;
let sent: OutgoingMessage[];
/**
 * Called once for each letter handed to the server, after the letter is added to `sent`. A refused
 * or unanswered attempt therefore counts in `sent` too.
 */
let deliver: () => Promise<Delivery>;
/** The letters in the Sent folder; null while the server can't be reached. */
let sentFolder: SentCopy[] | null;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'composer-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  profile = createProfileInMemory({ accounts: [account] });
  isDiskFull = false;
  isFileHeld = false;
  sent = [];
  deliver = async () => DELIVERED;
  sentFolder = [];
});

/** Starts the program anew with the files of the last run. */
function startProgram() {
  // All objects are made anew here, so what a program remembers only in memory, such as which
  // drafts it is sending, is gone after the next call.
  const attachmentStore = createDraftAttachmentStore(join(folder, 'store'));
  const store: ProfileStore = {
    load: profile.load,
    // Throws before `change` runs, so the profile stays as it was. Loading still works, as on a
    // disk that is full but readable.
    mutate: async (change, onFailure) => {
      if (isDiskFull) throw new Error('disk full');
      return profile.mutate(change, onFailure);
    },
  };
  const attachments = createLetterAttachments({
    ...store,
    dialogs: { open: async () => [join(folder, 'smeta.txt')] },
    attachmentStore: {
      ...attachmentStore,
      // Only the reading of stored files is disturbed. The error goes through `unreadableFile`, so
      // callers get the same kind of error as from a real locked file.
      async read(document, file) {
        const held = Object.assign(new Error('busy'), { syscall: 'open', code: 'EBUSY' });
        if (isFileHeld) throw unreadableFile(held);
        return attachmentStore.read(document, file);
      },
    },
  });
  const localDrafts = createLocalDrafts({
    ...store,
    attachments,
    turns: createLetterTurns(),
    sendThere: async () => undefined,
    accountsChanged: () => {},
    mail: {
      readAttachments: async () => [
        { filename: 'plan.pdf', contentType: 'application/pdf', size: 4, contentBase64: 'JVBERg==' },
      ],
      sendMessage: async (_account, message) => {
        // A copy, because the content is cleared after the sending.
        const attachments = message.attachments?.map((file) => ({
          ...file,
          content: Buffer.from(file.content),
        }));
        sent.push({ ...message, ...(attachments && { attachments }) });
        return deliver();
      },
      // The source is copied, so the test can compare it later whatever the caller does with its
      // buffer.
      fileSentCopy: async (_account, copy) => {
        if (!sentFolder) throw new Error('no connection');
        sentFolder.push({ ...copy, source: Buffer.from(copy.source) });
      },
    },
  });
  return {
    ...localDrafts,
    bringFiles: attachments.bringFiles,
    selectAttachments: attachments.select,
    releaseAttachments: attachments.release,
    // `send` works on a saved draft, so a letter without a draft id is saved first. This is why a
    // letter that was never saved can still be found in the profile after a crash.
    async sendMessage({ draftId, ...input }: SendMessageInput) {
      return localDrafts.send({ ...input, draftId: draftId ?? (await localDrafts.saveDraft(input)).id });
    },
  };
}

/**
 * Each pick writes to the same path, so a second one overwrites the file of the first. The default
 * text takes 12 bytes in UTF-8: five Cyrillic letters of two bytes, a space and a digit.
 */
async function pickFile(program: ReturnType<typeof startProgram>, content = 'итого 5') {
  await writeFile(join(folder, 'smeta.txt'), content);
  const [file] = await program.selectAttachments();
  if (!file) throw new Error('nothing was picked');
  return file.id;
}

/**
 * The folder may not exist before the first file is stored, which counts as empty.
 */
const filesInStore = () => readdir(join(folder, 'store')).catch(() => []);
const draftIds = async () => (await profile.load()).drafts?.map(({ id }) => id);

test('a draft keeps its attachments after a restart and is sent with them', async () => {
  const before = startProgram();
  const attachmentIds = [await pickFile(before)];
  const forward = { source: { accountId: account.id, folder: 'INBOX', uid: 1 }, indices: [0] };
  const { id } = await before.saveDraft({ ...letter, attachmentIds, forward });
  // With the picked file gone, the content sent below can only come from the program's own store.
  await rm(join(folder, 'smeta.txt'));

  const after = startProgram();
  // The input names no attachments and no forwarded files, so the draft must keep those of the
  // previous save.
  const draft = await after.saveDraft({ ...letter, id, subject: 'Смета 2' });
  expect(draft.attachments.map(({ filename, size }) => [filename, size])).toEqual([
    ['smeta.txt', 12],
    ['plan.pdf', 4],
  ]);
  const ids = draft.attachments.map((attachment) => attachment.id);
  await after.sendMessage({ ...letter, draftId: id, attachmentIds: ids });
  expect(sent[0]?.attachments?.map(({ content }) => String(content))).toEqual(['итого 5', '%PDF']);
  expect(await draftIds()).toEqual([]);
  expect((await profile.load()).composePreferences?.[0]?.recipients).toEqual(['boris@velmora.test']);
});

test('a failed save keeps the previous draft and leaves no file behind', async () => {
  const program = startProgram();
  const { id } = await program.saveDraft(letter);
  const attachmentIds = [await pickFile(program)];
  // Nothing resets this before the last save of the test, which must succeed, so the test counts
  // on the failure hitting a single write.
  profile.failure = new Error('disk full');
  await expect(program.saveDraft({ ...letter, id, subject: 'новая', attachmentIds })).rejects.toThrow(
    'disk full',
  );
  expect(await filesInStore()).toEqual([]);
  expect((await profile.load()).drafts?.[0]?.subject).toBe('Смета');
  // The same pick is still valid, because `saveDraft` releases the attachments only after the
  // profile has been written.
  await program.saveDraft({ ...letter, id, attachmentIds });
  expect(await filesInStore()).toHaveLength(1);
});

test('a changed or removed file must be attached again', async () => {
  const program = startProgram();
  const attachmentIds = [await pickFile(program)];
  // The new text has 33 bytes instead of the 12 at the time of the pick, so the size alone gives
  // the change away.
  await writeFile(join(folder, 'smeta.txt'), 'другое содержимое');
  await expect(program.saveDraft({ ...letter, attachmentIds })).rejects.toThrow('Размер файла изменился.');
  program.releaseAttachments(attachmentIds);
  await expect(program.saveDraft({ ...letter, attachmentIds })).rejects.toThrow('Выберите вложение заново.');
});

test("a draft being sent can't be sent again or changed, and a refused one can be sent at once", async () => {
  const program = startProgram();
  const { id } = await program.saveDraft(letter);
  // A deep copy, so that the sending below can't change the draft that is imported later.
  const before = structuredClone(await profile.load());
  const input = { ...letter, draftId: id };
  const refusal = Promise.withResolvers<Delivery>();
  // Holds the delivery open until the test rejects it, which leaves time to try a second sending
  // and a save in between.
  deliver = () => refusal.promise;
  const sending = program.sendMessage(input);
  await expect(program.sendMessage(input)).rejects.toThrow('Черновик уже отправляется');
  await expect(program.saveDraft({ ...letter, id })).rejects.toThrow('Этот черновик уже отправляется');
  refusal.reject(new Error('Сервер не принял получателей.'));
  await expect(sending).rejects.toThrow('Сервер не принял получателей.');

  deliver = async () => DELIVERED;
  await program.sendMessage(input);
  // The refused attempt and the delivered one.
  expect(sent).toHaveLength(2);
  // A late save must not bring it back.
  await expect(program.saveDraft({ ...letter, id })).rejects.toThrow('отправляется или отправлен');
  expect(await draftIds()).toEqual([]);
  // An import from a file does.
  await profile.mutate((now) => {
    now.drafts = before.drafts ?? [];
  });
  // The program still remembers that the letter has left, but `editableDraft` refuses for that
  // reason only if the profile has no such draft. The import has put it back.
  await program.saveDraft({ ...letter, id });
  await program.sendMessage(input);
  expect(sent).toHaveLength(3);
});

test('the program waits for letters being sent before it ends', async () => {
  const program = startProgram();
  const { id } = await program.saveDraft(letter);
  const delivery = Promise.withResolvers<Delivery>();
  deliver = () => delivery.promise;
  const sending = program.sendMessage({ ...letter, draftId: id });
  let isDelivered = false;
  // Reads the flag at the moment `stop` resolves. If it resolved before the delivery, the result
  // would be false.
  const ended = program.stop().then(() => isDelivered);
  // Gives a `stop` that doesn't wait the time to resolve too early, and shows that other letters
  // can still be saved meanwhile.
  await program.saveDraft({ ...letter, subject: 'Другое' });
  isDelivered = true;
  delivery.resolve(DELIVERED);
  await sending;
  expect(await ended).toBe(true);
});

test.each(['a draft', 'a letter that was never saved'])(
  '%s interrupted by a crash while sending is kept, and sent again only after a warning',
  async (kind) => {
    const crashed = startProgram();
    const draftId = kind === 'a draft' ? (await crashed.saveDraft(letter)).id : undefined;
    const isUnderway = Promise.withResolvers<void>();
    // A promise that never settles stands for the crash: nothing after the delivery runs in the
    // first program. The test goes on only once the delivery has begun, so whatever is stored
    // before it is already in the profile.
    deliver = () => {
      isUnderway.resolve();
      return new Promise(() => {});
    };
    void crashed.sendMessage({ ...letter, ...(draftId && { draftId }) });
    await isUnderway.promise;
    const [id = ''] = (await draftIds()) ?? [];

    deliver = async () => DELIVERED;
    const program = startProgram();
    const input: DraftInput = { ...letter, id, text: 'Правка' };
    // The mark of the interrupted sending isn't shown to the page, but `saveDraft` carries it over
    // to the edited draft. Otherwise the edit would remove the warning that the next line expects.
    expect(await program.saveDraft(input)).not.toHaveProperty('sending');
    await expect(program.sendMessage({ ...letter, draftId: id })).rejects.toThrow(ASKS_TO_LOOK);
    expect(sent).toHaveLength(1);
    expect(await draftIds()).toEqual([id]);
  },
);

test('a letter that may have been delivered is sent again only after a warning', async () => {
  const program = startProgram();
  const { id } = await program.saveDraft(letter);
  const input = { ...letter, draftId: id };
  const lost = new UnconfirmedDelivery('Сервер не подтвердил результат.', { code: 'MAIL_SMTP_SEND' });
  deliver = () => Promise.reject(lost);
  const unconfirmed = { code: 'mail_delivery_unconfirmed' };
  await expect(program.sendMessage(input)).rejects.toMatchObject({ ...unconfirmed, message: lost.message });
  // Saving the letter again must not clear the doubt about its delivery either.
  await program.saveDraft({ ...letter, id });
  deliver = async () => DELIVERED;
  // A new program has no memory of the attempt, so the refusal must rest on what the profile
  // holds.
  await expect(startProgram().sendMessage(input)).rejects.toMatchObject(unconfirmed);
  // The first program may have ended before its page got the answer.
  await expect(startProgram().sendMessage(input)).rejects.toMatchObject(unconfirmed);
  expect(sent).toHaveLength(1);
  expect(await draftIds()).toEqual([id]);
});

test('an attachment counts as lost if its file is missing, not if another program has it open', async () => {
  const program = startProgram();
  const draft = await program.saveDraft({ ...letter, attachmentIds: [await pickFile(program)] });
  isFileHeld = true;
  // A locked file makes the whole call fail, while a missing one is reported by its id in the
  // result. An empty result means that no file is lost.
  await expect(program.bringFiles(draft)).rejects.toThrow('прикрепите заново.');
  isFileHeld = false;
  expect(await program.bringFiles(draft)).toEqual([]);
  await rm(join(folder, 'store'), { recursive: true });
  expect(await program.bringFiles(draft)).toEqual(draft.attachments.map(({ id }) => id));
});

test('a letter keeps its delivery id after the profile is restored from a backup', async () => {
  const { id } = await startProgram().saveDraft(letter);
  const backup = structuredClone(await profile.load());
  await startProgram().sendMessage({ ...letter, draftId: id });
  // The backup was taken before the sending, so the delivery id must follow from what the first
  // save stored. An id made during the sending would differ the second time.
  profile = createProfileInMemory(backup);
  await startProgram().sendMessage({ ...letter, draftId: id });
  const [first, restored] = sent;
  expect(first?.onceAs).toMatch(/^[\w-]{36}$/);
  expect(restored?.onceAs).toBe(first?.onceAs);
});

test("a sent draft that can't be deleted is never sent again", async () => {
  const program = startProgram();
  const { id } = await program.saveDraft(letter);
  const input = { ...letter, draftId: id };
  deliver = async () => {
    // The disk fills up during the delivery, so everything written before it succeeds and the
    // removal of the draft after it fails.
    isDiskFull = true;
    return { ...DELIVERED, warning: 'Копии нет.' };
  };
  const { warning } = await program.sendMessage(input);
  // The server's own warning comes first and the one about the draft is added to it.
  expect(warning).toBe('Копии нет. Черновик не удалился. Повторная отправка не требуется.');
  isDiskFull = false;
  // The running program knows that the letter has left. The restarted one below finds only the
  // stored mark of a sending without a known end, so it asks the user to look.
  await expect(program.sendMessage(input)).rejects.toThrow('Черновик уже отправляется, отправлен');
  await expect(startProgram().sendMessage(input)).rejects.toThrow(ASKS_TO_LOOK);
  expect(sent).toHaveLength(1);
});

test("a copy that can't be stored in Sent is kept and retried, even after a restart", async () => {
  // Five bytes more than the limit for attachments, so the copy of a letter must not be held to
  // that limit.
  const source = Buffer.alloc(MAX_ATTACHMENT_BYTES + 5, 'Смета ');
  const filed = () => sentFolder?.map((copy) => copy.source.equals(source));
  const copy = { messageId: DELIVERED.messageId, source };
  deliver = async () => ({ ...DELIVERED, sentCopySaved: false, copy });
  // The delivery reported no saved copy, yet the result says there is one, because the program has
  // filed it itself in the meantime.
  expect(await startProgram().sendMessage(letter)).toMatchObject({ sentCopySaved: true });
  expect(filed()).toEqual([true]);
  expect((await profile.load()).unfiledCopies).toEqual([]);

  sentFolder = null;
  const { warning } = await startProgram().sendMessage(letter);
  expect(warning).toContain('Повторная отправка не требуется.');
  // The draft may go although the server has no copy, since the copy now waits on this computer.
  expect(await draftIds()).toEqual([]);
  // Starts an empty folder, so the single copy found below is the one of the second letter.
  sentFolder = [];
  const program = startProgram();
  program.start();
  // `start` isn't awaited and files the copies in the background, so the test polls until none is
  // waiting.
  await expect.poll(async () => (await profile.load()).unfiledCopies).toEqual([]);
  expect(filed()).toEqual([true]);
});

test("a lost copy of a sent letter is reported once and doesn't delay others", async () => {
  const sendCopy = (messageId: string) => {
    deliver = async () => ({ ...DELIVERED, copy: { messageId, source: Buffer.from(messageId) } });
    return startProgram().sendMessage(letter);
  };
  sentFolder = null;
  await sendCopy('<1@x>');
  // Read before the second letter is sent, while the store holds only the copy of the first.
  const [lost] = await filesInStore();
  await sendCopy('<2@x>');
  await rm(join(folder, 'store', lost ?? ''));
  sentFolder = [];
  startProgram().start();
  await expect.poll(async () => (await profile.load()).unfiledCopies).toEqual([]);
  // The first copy has no file any more, but the second must still be filed, and both must leave
  // the waiting list.
  expect(sentFolder).toMatchObject([{ messageId: '<2@x>' }]);
  expect((await profile.load()).mailMutationFailure).toEqual({
    accountId: account.id,
    count: 1,
    error: expect.stringContaining('Письмо отправлено, но копию в «Отправленные» сохранить не удалось.'),
  });
});

test('a sent draft is kept until its copy is stored on the server or this computer', async () => {
  const program = startProgram();
  const { id } = await program.saveDraft(letter);
  // Neither place can take the copy: the profile refuses writes and the server can't be reached.
  // The draft is then the only text left, so it must stay.
  deliver = async () => {
    isDiskFull = true;
    sentFolder = null;
    return { ...DELIVERED, copy: { messageId: DELIVERED.messageId, source: Buffer.from('Смета') } };
  };
  await program.sendMessage({ ...letter, draftId: id });
  expect(await draftIds()).toEqual([id]);
});

test("a scheduled draft can't be sent or changed by hand", async () => {
  const program = startProgram();
  const { id } = await program.saveDraft(letter);
  const item = { draftId: id, accountId: account.id, subject: '', sendAt: '', status: 'pending' } as const;
  await profile.mutate((document) => {
    document.scheduledMail = [item];
  });
  const scheduled = 'Сначала верните письмо в черновики из запланированных.';
  await expect(program.saveDraft({ ...letter, id })).rejects.toThrow(scheduled);
  await expect(program.deleteDraft(id)).rejects.toThrow(scheduled);
  await expect(program.sendMessage({ ...letter, draftId: id })).rejects.toThrow(scheduled);
  // Calls `send` directly with a second argument, which the wrapper above never passes. With it
  // the scheduled draft goes out, while the same call without it is refused.
  await program.send({ ...letter, draftId: id }, {});
  expect(sent).toHaveLength(1);
});

test.each([
  [{ to: 'a\0' }, 'Некорректное поле: Кому'],
  [{ inReplyTo: '<1@x>\nBcc: all' }, 'Некорректный идентификатор письма.'],
  [{ references: Array(101).fill('<1@x>') }, 'Некорректная цепочка заголовков письма.'],
  [{ accountId: 'gone' }, 'Почтовый аккаунт не найден.'],
  [{ attachmentIds: Array.from({ length: 21 }, String) }, 'Некорректные вложения.'],
])('a draft with %j is refused', async (changes, message) => {
  await expect(startProgram().saveDraft({ ...letter, ...changes })).rejects.toThrow(message);
  // Some of these inputs are refused only inside the change to the profile, for example the
  // unknown account. Such a change must not be written either.
  expect(profile.writes).toBe(0);
});
