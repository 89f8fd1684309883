import { UserError } from '../../shared/user-error.ts';
import { isOutOfSpace } from '../kit/files/storage-failure.ts';

/** Texts for the user for failures of the desktop. */
export function profileUnusable(directory: string, cause: unknown): UserError {
  const text = isOutOfSpace(cause)
    ? `На диске закончилось место: ${directory}. Освободите его и запустите программу снова.`
    : `Папка профиля недоступна для записи: ${directory}. Проверьте её и запустите программу снова.`;
  return new UserError(text, { cause });
}

export const addressNotOpened = (cause: unknown) =>
  new UserError('Не удалось открыть ссылку в браузере. Проверьте, какой браузер выбран основным.', { cause });

export const keyringUnavailable = (cause: unknown) =>
  new UserError(
    'Системная связка ключей недоступна. Разблокируйте её (а если KWallet выключен, включите его) и повторите попытку. Без неё данные не сохраняются.',
    { code: 'ENCRYPTION_UNAVAILABLE', cause },
  );

/** The way out when the system no longer has the key of the profile. */
export const lostKeyAdvice = (profileFile: string) =>
  `Если это повторяется и после перезагрузки компьютера, ключ утрачен: закройте программу, переименуйте файл ${profileFile} и подключите почту заново.`;

/** `profileFile` is given if the system may have lost the key for good. */
export function systemKeyRefused(profileFile?: string, cause?: unknown): UserError {
  const next =
    profileFile === undefined
      ? 'Они не повреждены. Запустите программу заново и, если система спросит, разрешите доступ к ключу.'
      : `Запустите программу заново. ${lostKeyAdvice(profileFile)}`;
  const text = `Система не открыла ключ, которым защищены ваши данные. ${next}`;
  return new UserError(text, { code: 'ENCRYPTION_UNAVAILABLE', cause });
}

export const contentUnreadable = (cause?: unknown) =>
  new UserError('Данные зашифрованы другим ключом или повреждены.', {
    code: 'CONTENT_UNREADABLE',
    cause,
  });
