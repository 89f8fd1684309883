import { UserError } from '../../../shared/user-error.ts';

/** The user's choice in a conflict: this program's settings or the browser's. */
export type ChosenSide = 'windows' | 'browser';

export class SharedSettingsConflict extends UserError {
  /** Identifies the compared values. Absent if the user has nothing to choose. */
  readonly fingerprint: string | undefined;
  /** The names of the conflicting settings, for the user. */
  readonly settings: string[];

  constructor(fingerprint?: string, settings: string[] = []) {
    super('Настройки почты изменились в Windows и браузере. Оба варианта сохранены.', {
      code: 'WORKSPACE_CONFLICT',
    });
    this.fingerprint = fingerprint;
    this.settings = settings;
  }
}

export function unreadableSettings(cause?: unknown): UserError {
  return new UserError('Не удалось открыть настройки Velmora Mail из браузера.', { cause });
}
