import { join } from 'node:path';
import { chromium, type Page } from 'playwright';
import { preview } from 'vite';
import { findChromium } from '../../main/shell/linux/find-chromium.ts';
import { buildPageIfOlder } from '../build-page.ts';

const ROWS = 5000;
const RUNS = 15;

/**
 * From a key press to the painted selection of every row in a long list, beside the same in a list of one screen.
 * In milliseconds.
 */
export async function selectInLongList(): Promise<{ name: string; value: number; yardstick: number }> {
  await buildPageIfOlder();
  const server = await preview({
    configFile: join(import.meta.dirname, '../../vite.config.ts'),
    preview: { port: 0, host: '127.0.0.1' },
    logLevel: 'silent',
  });
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const address = server.resolvedUrls?.local[0] ?? '';
    const measure = async (rows: number) => {
      const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
      await page.addInitScript(serveInbox, rows);
      await page.goto(address);
      await page.waitForFunction((count) => document.querySelectorAll('.message-row').length === count, rows);
      return selectionTime(page);
    };
    const yardstick = await measure(10);
    return { name: `selection in a list of ${ROWS} rows`, value: await measure(ROWS), yardstick };
  } finally {
    await browser.close();
    await server.close();
  }
}

function selectionTime(page: Page): Promise<number> {
  return page.evaluate(async (runs) => {
    const row = document.querySelector<HTMLElement>('.message-row button');
    const press = (key: string, ctrlKey: boolean) =>
      row?.dispatchEvent(
        new KeyboardEvent('keydown', { key, code: 'KeyA', ctrlKey, bubbles: true, cancelable: true }),
      );
    const times: number[] = [];
    row?.focus();
    for (let run = 0; run < runs; run += 1) {
      press('Escape', false);
      await new Promise((resolve) => setTimeout(resolve, 300));
      await new Promise(requestAnimationFrame);
      // At the start of a frame, so that the wait for the next one isn't counted.
      const start = performance.now();
      press('a', true);
      const painted = new MessageChannel();
      await new Promise((resolve) => {
        painted.port1.onmessage = resolve;
        painted.port2.postMessage(undefined);
      });
      times.push(performance.now() - start);
    }
    return Math.round(times.toSorted((a, b) => a - b)[Math.floor(runs / 2)] ?? 0);
  }, RUNS);
}

/** Runs in the page before its own scripts: a main process with one account and one full inbox. */
function serveInbox(rows: number): void {
  const account = { id: 'a', provider: 'custom', email: 'anna@example.test', displayName: 'Анна' };
  const person = { name: 'Борис', address: 'boris@example.test' };
  const messages = Array.from({ length: rows }, (_, index) => ({
    id: `m${index}`,
    accountId: 'a',
    folder: 'INBOX',
    uid: rows - index,
    uidValidity: '7',
    from: person,
    to: [person],
    cc: [],
    subject: `Письмо ${index}`,
    date: new Date(Date.now() - index * 60_000).toISOString(),
    messageId: `<${index}@example.test>`,
    preview: 'Добрый день! Посылаю договор и смету на согласование.',
    read: index % 3 > 0,
    starred: false,
    hasAttachments: index % 5 === 0,
    size: 1000,
  }));
  const reply = { errors: [], hasMore: false, restartedScopes: [], cachedScopes: [], offlineAccounts: [] };
  const ignore = () => () => {};
  const state = {
    accounts: [account],
    drafts: [],
    sync: { email: '', connected: false },
    version: '1.0.0',
    mailMutations: { pending: 0, failed: 0 },
    mailConnections: { providers: [] },
    mailboxAppearance: {},
    senderDisplayNames: {},
    offlineReading: false,
    scheduledMail: [],
    savedSearches: [],
    accountGroups: [],
    externalImagePreferences: {},
    folderAppearances: {},
  };
  Object.assign(window, {
    velmora: {
      setInterfaceScale: ignore,
      onOpenNotification: ignore,
      onOpenMailReminderNotification: ignore,
      onMailReminderDue: ignore,
      onAccountsChanged: ignore,
      onMailArchiveChanged: ignore,
      getState: async () => state,
      listMessages: async () => ({
        ...reply,
        messages,
        nextCursor: { a: null },
        inboxUnread: {},
        checkedScopes: ['a'],
      }),
    },
  });
}
