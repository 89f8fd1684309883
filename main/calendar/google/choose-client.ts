import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { UserError } from '../../../shared/user-error.ts';
import { type OAuthClient, parseGoogleDesktopClient } from '../../accounts/sign-in/google-client.ts';
import type { FileDialogs } from '../../shell/desktop-shell.ts';

const MAX_BYTES = 16_384;

/** Reads a client that the user has registered at Google. Undefined if no file was chosen. */
export async function chooseGoogleCalendarClient(dialogs: FileDialogs): Promise<OAuthClient | undefined> {
  const [path] = await dialogs.open({
    title: 'Выберите JSON клиента Google Календаря',
    filters: [{ name: 'Google OAuth Desktop app', extensions: ['json'] }],
  });
  if (path === undefined) return undefined;
  const client = await readClient(path).catch(() => undefined);
  if (client) return client;
  // The error contains neither the path nor the content, which may be another secret.
  throw new UserError(
    'Откройте JSON клиента OAuth типа «Приложение для компьютера» из Google Cloud. Размер файла может быть до 16 КБ.',
  );
}

async function readClient(path: string): Promise<OAuthClient | undefined> {
  // Without O_NONBLOCK, opening a named pipe would wait forever.
  await using file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  const info = await file.stat();
  if (!info.isFile()) return undefined;
  const { size } = info;
  const buffer = Buffer.alloc(Math.min(size, MAX_BYTES) + 1);
  try {
    const { bytesRead } = await file.read(buffer, 0, buffer.length, 0);
    if (size > MAX_BYTES || bytesRead !== size) return undefined;
    return parseGoogleDesktopClient(buffer.toString('utf8', 0, size).trimStart());
  } finally {
    buffer.fill(0);
  }
}
