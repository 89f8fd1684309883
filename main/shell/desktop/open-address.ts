/*
 * Opens an address in the system's program for it. Web addresses too long for Windows go through a
 * temporary HTML page that redirects, and failures on either path become `addressNotOpened`.
 */
import { rmSync } from 'node:fs';
import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { shell } from 'electron';
import { escapeHtml } from '../../../shared/html.ts';
import { addressNotOpened } from '../desktop-failures.ts';

/** The longest address that Windows passes to a browser. */
const MAX_WINDOWS_ADDRESS = 2_081;
const LOADED_AFTER_MS = 30_000;

export async function openAddress(address: string): Promise<void> {
  const { href, protocol } = new URL(address);
  // Measured after parsing, which percent-encodes: 400 Cyrillic letters in a path become 2,400
  // characters, over the limit.
  const isTooLong = process.platform === 'win32' && href.length > MAX_WINDOWS_ADDRESS;
  try {
    if (isTooLong && /^https?:$/.test(protocol)) await openThroughPage(href);
    else await shell.openExternal(href);
  } catch (cause) {
    throw addressNotOpened(cause);
  }
}

/** Opens a small local page that redirects to the address. */
async function openThroughPage(href: string): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-link-'));
  const remove = () => rmSync(folder, { recursive: true, force: true });
  // Covers an exit within the 30 seconds, as the unreferenced timer won't keep the process alive.
  // Exit listeners can only do synchronous work, hence `rmSync`.
  process.once('exit', remove);
  setTimeout(() => {
    process.off('exit', remove);
    remove();
  }, LOADED_AFTER_MS).unref();
  const page = join(folder, 'link.html');
  const refresh = `<meta http-equiv="refresh" content="0; url=${escapeHtml(href)}">`;
  await writeFile(page, `<!doctype html><meta name="referrer" content="no-referrer">${refresh}`);
  // `openPath` reports a failure as a non-empty string and doesn't reject.
  const problem = await shell.openPath(page);
  if (problem) throw new Error(problem);
}
