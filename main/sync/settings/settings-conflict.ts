import { UserError } from '../../../shared/user-error.ts';

/** The side that wins where both changed the same: this program or the browser. */
export type Side = 'windows' | 'browser';

export class SharedSettingsConflict extends UserError {
  /** Whether the user can settle it by choosing a side. */
  readonly canResolve: boolean;
  /** Stands for all that the choice would be made from. */
  readonly fingerprint: string | undefined;

  /** What the user is to choose between, in words. */
  readonly settings: string[];

  constructor(canResolve: boolean, fingerprint?: string, settings: string[] = []) {
    super('Настройки почты изменились в Windows и браузере. Оба варианта сохранены.', {
      code: 'WORKSPACE_CONFLICT',
    });
    this.canResolve = canResolve;
    this.fingerprint = fingerprint;
    this.settings = settings;
  }
}

export function unreadableSettings(cause?: unknown): UserError {
  return new UserError('Не удалось открыть настройки Velmora Mail из браузера.', { cause });
}
