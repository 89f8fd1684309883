import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { messagePlace } from '../../shared/mail/message.ts';
import { openMailPage } from '../../tests/mail-page.ts';
import { startDovecot } from '../../tests/mail-servers/dovecot.ts';
import '../../tests/quick-pass-phrases.ts';
import { createSyncComputer } from '../../tests/sync-computer.ts';
import { createSyncService } from '../../tests/sync-service/sync-service.ts';
import { testAccount } from '../../tests/test-account.ts';
import { createMailService } from '../mail/mail-service.ts';
import { createRenamedFolders } from './renamed-folder.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const accountId = 'anna';

test.each([
  { what: 'renamed', failed: 0, folder: 'Дела' },
  { what: 'deleted', failed: 1, folder: 'INBOX' },
  { what: 'given up for another', failed: 1, folder: 'INBOX' },
])(
  'a rule whose folder was just $what on another computer moves the letter to $folder',
  async ({ what, failed, folder }) => {
    await using server = await startDovecot({ users: [user] });
    await server.addMessages(user.email, 'INBOX', [{ source: 'Subject: a\r\n\r\n' }]);
    const service = createSyncService();
    const account = testAccount(user, server);
    const rule = { accountId, from: 'boris', subject: '', action: 'move' as const, enabled: true };
    const [here, there] = [0, 1].map(() => {
      const computer = createSyncComputer(service, {
        accounts: [account],
        mailRules: [{ ...rule, id: 'work', destination: 'Work' }],
      });
      const askSettings = computer.operations.syncRunAuto;
      const renamedFolder = createRenamedFolders({ load: computer.load, askSettings });
      return { ...computer, page: openMailPage(computer.store, createMailService(), { renamedFolder }) };
    }) as [Computer, Computer];
    for (const name of ['Work', 'Other']) await there.page.createMailFolder({ accountId, name });
    await settled(there);
    await there.signIn('register');
    await here.signIn();
    await here.page.listFolders(accountId);

    if (what === 'renamed') await there.page.renameMailFolder({ accountId, path: 'Work', name: 'Дела' });
    else {
      const rules = what === 'deleted' ? [] : [{ ...rule, id: 'work', destination: 'Other' }];
      await there.mutate((profile) => void Object.assign(profile, { mailRules: rules }));
      await there.page.deleteMailFolder({ accountId, path: 'Work' });
    }
    await settled(there);
    await there.sync();
    const [letter] = await here.page.list(account, 'INBOX');
    if (!letter) throw new Error('The inbox is empty.');
    await here.page.moveMessage({ accountId, ...messagePlace(letter), destination: 'Work', summary: letter });
    expect(await settled(here)).toMatchObject({ failed });
    expect(await here.page.list(account, folder)).toMatchObject([{ subject: 'a' }]);
    const known = here.page.queue.foldersFor(await here.load(), account).map(({ path }) => path);
    expect(known).toContain(folder);
  },
);

type Computer = ReturnType<typeof createSyncComputer> & { page: ReturnType<typeof openMailPage> };

async function settled({ page }: Computer) {
  while ((await page.status()).pending > 0) await pause(20);
  return page.status();
}
