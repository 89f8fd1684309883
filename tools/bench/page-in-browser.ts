import { join } from 'node:path';
import { chromium, type Page } from 'playwright';
import { preview } from 'vite';
import { initialStateSnapshot } from '../../page/workspace/workspace-state.ts';
import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import { playwrightBrowser } from '../../tests/playwright-browser.ts';
import { buildPageIfOlder } from '../page-build/build-page.ts';

type ServedMail = { rows?: number; drafts?: PublicDraft[] };

declare global {
  interface Window {
    /** Makes a change and returns the time until it is painted. */
    paintTime(change: () => void): Promise<number>;
  }
}

/** Opens the built page in a browser of its own with a made-up mailbox, as often as `measure` asks for it. */
export async function measureInPage<Result>(
  measure: (open: (mail: ServedMail) => Promise<Page>) => Promise<Result>,
): Promise<Result> {
  await buildPageIfOlder();
  const server = await preview({
    configFile: join(import.meta.dirname, '../../vite.config.ts'),
    preview: { port: 0, host: '127.0.0.1' },
    logLevel: 'silent',
  });
  const browser = await chromium.launch({ executablePath: playwrightBrowser() });
  try {
    return await measure(async (mail) => {
      const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
      await page.addInitScript(serveMailbox, { ...mail, snapshot: initialStateSnapshot });
      await page.addInitScript(offerPaintTime);
      await page.goto(server.resolvedUrls?.local[0] ?? '');
      return page;
    });
  } finally {
    await browser.close();
    await server.close();
  }
}

/** Runs in the page first and stands in for the main process, with one account, a full inbox and these drafts. */
function serveMailbox({ rows = 0, drafts = [], snapshot }: ServedMail & { snapshot: StateSnapshot }): void {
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
  const served: Record<string, unknown> = {
    setInterfaceScale: ignore,
    onOpenNotification: ignore,
    onOpenMailReminderNotification: ignore,
    onMailReminderDue: ignore,
    onAccountsChanged: ignore,
    onMailArchiveChanged: ignore,
    getState: async () => ({ ...snapshot, accounts: [account], drafts }),
    saveDraft: async (draft: object) => ({ ...draft, attachments: [] }),
    listMessages: async () => ({
      ...reply,
      messages,
      nextCursor: { a: null },
      inboxUnread: {},
      checkedScopes: ['a'],
    }),
  };
  const refused = () => Promise.reject(new Error('This is not served here.'));
  Object.assign(window, {
    velmora: new Proxy(served, { get: (known, name) => known[String(name)] ?? refused }),
  });
}

function offerPaintTime(): void {
  window.paintTime = async (change) => {
    // Starts at the beginning of a frame, so that waiting for the next one isn't counted.
    await new Promise(requestAnimationFrame);
    const start = performance.now();
    change();
    const painted = new MessageChannel();
    await new Promise((resolve) => {
      painted.port1.onmessage = resolve;
      painted.port2.postMessage(undefined);
    });
    return performance.now() - start;
  };
}
