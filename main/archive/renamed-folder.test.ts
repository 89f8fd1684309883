/*
 * Runs the whole program against a real mail server to show that stored letters follow a renamed
 * folder. The letters are downloaded first, then the disk is made to look full, the folder is
 * renamed and the server stopped, so that what is listed must come from the existing copy. Later,
 * space and server return, and the download must complete under the new names.
 */
import { expect, test, vi } from 'vitest';
import { openTestArchive } from '../../tests/archive/test-archive.ts';
import { controllerOn, vaultInMemory } from '../../tests/controller-on.ts';
import { startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { testAccount } from '../../tests/test-account.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const GIB = 1024 ** 3;

test('on a full disk, the letters of a renamed folder are listed and read offline under its new name', async () => {
  await using server = await startDovecot({ users: [user] });
  const letter = (subject: string) => ({ source: `Subject: ${subject}\r\n\r\nText of ${subject}\r\n` });
  await server.addMessages(user.email, 'Счета', [letter('May'), letter('June')]);
  await server.addMessages(user.email, 'Счета/Старые', [letter('April')]);
  // Each measurement returns this same object, so changing bavail later changes the free space the
  // archive sees.
  const disk = { bavail: 100 * GIB, bsize: 1 };
  await using computer = await openTestArchive({ measureSpace: async () => disk });
  const account = testAccount(user, server);
  const accountId = account.id;
  const controller = controllerOn(computer, vaultInMemory({ accounts: [account] }));
  const { operations } = controller;
  await operations.getState();
  controller.start();
  await vi.waitUntil(async () => (await computer.archive.count(accountId)) === 3);

  disk.bavail = GIB / 4;
  await operations.listFolders(accountId);
  await operations.renameMailFolder({ accountId, path: 'Счета', name: 'Счета 2026' });
  // A new folder takes over the old name. It must stay empty, which shows that the old letters are
  // not found by path alone.
  await operations.createMailFolder({ accountId, name: 'Счета' });
  // The changes must have reached the server before it stops.
  await expect.poll(async () => (await operations.getState()).mailMutations.pending).toBe(0);
  await server.stop();

  const letters = async (folder: string) => {
    const query = { accountId, folder, exactFolder: true, cursor: {}, preferLive: true };
    const { messages } = await operations.listMessages(query);
    return Promise.all(
      messages.map(async (message) => {
        const { text } = await operations.readMessage(message);
        const thread = await operations.listThread(message);
        // Listing, text and conversation are checked together, as each has to report the new
        // folder.
        return [message.folder, text?.trim(), thread.messages.map((one) => one.folder)];
      }),
    );
  };
  const expectNewName = async () => {
    const paths = (await operations.listFolders(accountId)).map(({ path }) => path);
    expect(paths.filter((path) => path.startsWith('Счета')).toSorted()).toEqual([
      'Счета',
      'Счета 2026',
      'Счета 2026/Старые',
    ]);
    expect(await letters('Счета')).toEqual([]);
    expect(await letters('Счета 2026')).toEqual([
      ['Счета 2026', 'Text of June', ['Счета 2026']],
      ['Счета 2026', 'Text of May', ['Счета 2026']],
    ]);
    expect(await letters('Счета 2026/Старые')).toEqual([
      ['Счета 2026/Старые', 'Text of April', ['Счета 2026/Старые']],
    ]);
  };
  await expectNewName();
  const everywhere = { accountId, allFolders: true, query: 'June', cursor: {}, preferLive: true };
  const found = (await operations.listMessages(everywhere)).messages;
  expect(found.map(({ folder }) => folder)).toEqual(['Счета 2026']);
  // Listings no longer apply the finished change.
  const later = Date.now() + 600_000;
  vi.spyOn(Date, 'now').mockImplementation(() => later);
  await expectNewName();
  // The real clock must be back before the download resumes, because its jobs become due by
  // Date.now, which stood still here.
  vi.restoreAllMocks();

  disk.bavail = 100 * GIB;
  await server.start();
  const stored = async () => {
    // Asking for the status makes a download paused for lack of space continue at once.
    await operations.getMailArchiveStatus();
    const paths = ['Счета 2026', 'Счета 2026/Старые'];
    const copies = await computer.archive.getFolderStates(accountId, paths);
    // The count was already 3 before the rename, so it proves nothing alone. Both folders must
    // also be complete, while a total of 3 shows that no letter is stored twice.
    const areWhole = copies.every((copy) => copy?.ready && copy.backfillTo === 0);
    return areWhole && (await computer.archive.count(accountId)) === 3;
  };
  await vi.waitUntil(stored);
  await server.stop();
  await expectNewName();
  await controller.stop();
});
