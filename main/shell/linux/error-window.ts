import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { escapeHtml } from '../../../shared/html.ts';
import { launchBrowser } from './browser-launch.ts';

type ShownError = {
  title: string;
  text: string;
  env: NodeJS.ProcessEnv;
  /** Resolves when the program is asked to quit. */
  dismissed: Promise<void>;
};

/** Shows why the program can't start, in the terminal and in a small window until that is closed. */
export async function showErrorWindow(error: ShownError) {
  console.error(`${error.title}: ${error.text}`);
  const directory = join(tmpdir(), `velmora-error-${crypto.randomUUID()}`);
  try {
    const { browser, ended } = await launchBrowser({
      address: `data:text/html;charset=utf-8,${encodeURIComponent(errorPage(error))}`,
      size: { width: 480, height: 240 },
      directory,
      env: error.env,
    });
    error.dismissed.then(() => browser.send('Browser.close')).catch(() => {});
    await ended;
  } catch {
    // Without a screen or a browser, which may be the reason itself, only the terminal shows it.
  } finally {
    await rm(directory, { recursive: true, force: true, maxRetries: 5 });
  }
}

function errorPage({ title, text }: ShownError): string {
  return `<!doctype html><html lang="ru"><title>${escapeHtml(title)}</title><style>
body { font: 15px/1.5 system-ui, sans-serif; color: #1d2733; background: #f2f5fa; margin: 32px; }
h1 { font-size: 17px; margin: 0 0 12px; }
</style><h1>${escapeHtml(title)}</h1><p>${escapeHtml(text)}</p>`;
}
