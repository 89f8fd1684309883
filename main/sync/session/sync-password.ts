import { createHmac, type ScryptOptions, scrypt } from 'node:crypto';
import { promisify } from 'node:util';
import { UserError } from '../../../shared/user-error.ts';

/** Must never change, because all derived keys depend on it. */
const PURPOSE = 'velmora-mail:sync-password:v1';
const ORIGIN_MARKER = ':origin';
const CREDENTIAL_SUFFIX = ':authentication';
const DATA_KEY_SUFFIX = ':data-key';
const COST: ScryptOptions = { N: 32_768, r: 8, p: 1, maxmem: 64 * 1024 * 1024 };
const ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

export type SyncCredentials = {
  email: string;
  /** The credential for the service, which reveals neither the password nor the data key. */
  password: string;
  vaultKey: string;
};

/** Derives credential and key from the password, which never leaves this computer. */
export async function deriveSyncCredentials(
  typedEmail: unknown,
  typedPassword: unknown,
  origin?: string,
): Promise<SyncCredentials> {
  const email = typeof typedEmail === 'string' ? typedEmail.trim().toLowerCase() : '';
  if (email.length > 254 || email.includes('\0') || !ADDRESS.test(email)) {
    throw new UserError('Укажите корректный email аккаунта синхронизации.');
  }
  const isPassword =
    typeof typedPassword === 'string' &&
    typedPassword.length >= 12 &&
    Buffer.byteLength(typedPassword) <= 1024 &&
    !typedPassword.includes('\0');
  if (!isPassword) {
    throw new UserError(
      'Пароль аккаунта синхронизации должен содержать от 12 символов и занимать не более 1024 байт.',
    );
  }
  const purpose = origin === undefined ? PURPOSE : `${PURPOSE}${ORIGIN_MARKER}\0${origin}`;
  const derive = promisify<string, string, number, ScryptOptions, Buffer>(scrypt);
  const root = await derive(typedPassword, `${purpose}\0${email}`, 32, COST);
  try {
    const value = (suffix: string) =>
      createHmac('sha256', root)
        .update(purpose + suffix)
        .digest('base64url');
    return { email, password: value(CREDENTIAL_SUFFIX), vaultKey: value(DATA_KEY_SUFFIX) };
  } finally {
    root.fill(0);
  }
}
