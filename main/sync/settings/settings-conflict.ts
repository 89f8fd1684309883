import { UserError } from '../../../shared/user-error.ts';

/** The side that wins where both changed the same: this program or the browser. */
export type Side = 'windows' | 'browser';

export class SharedSettingsConflict extends UserError {
  /** Stands for all that a choice would be made from. Without it there is none to make. */
  readonly fingerprint: string | undefined;
  /** What the user is to choose between, in words. */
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
