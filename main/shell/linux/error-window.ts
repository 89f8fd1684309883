import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { escapeHtml } from '../../../shared/html.ts';
import { launchBrowser } from './browser-launch.ts';

/** Says why the program can't start: in the terminal, and in a small window of its own until that is closed. */
export async function showErrorWindow(error: { title: string; text: string; env: NodeJS.ProcessEnv }) {
  console.error(`${error.title}: ${error.text}`);
  const directory = join(tmpdir(), `velmora-error-${crypto.randomUUID()}`);
  try {
    const { ended } = await launchBrowser({
      address: `data:text/html;charset=utf-8,${encodeURIComponent(errorPage(error))}`,
      size: { width: 480, height: 240 },
      directory,
      env: error.env,
    });
    await ended;
  } catch {
    // Without a screen or a browser, which may be what the error says, the terminal has to do.
  } finally {
    await rm(directory, { recursive: true, force: true, maxRetries: 5 });
  }
}

function errorPage({ title, text }: { title: string; text: string }): string {
  return `<!doctype html><html lang="ru"><title>${escapeHtml(title)}</title><style>
body { font: 15px/1.5 system-ui, sans-serif; color: #1d2733; background: #f2f5fa; margin: 32px; }
h1 { font-size: 17px; margin: 0 0 12px; }
</style><h1>${escapeHtml(title)}</h1><p>${escapeHtml(text)}</p>`;
}
