import { errorCode, UserError } from '../../../shared/user-error.ts';

const TEXTS = new Map(
  Object.entries({
    draft_conflict: 'Черновик изменён на другом устройстве. Откройте новую версию или сохраните копию.',
    draft_delivery_unknown: 'Результат отправки неизвестен. Проверьте папку «Отправленные».',
    draft_sent: 'Письмо отправлено.',
    draft_sending: 'Черновик уже отправляется. Проверьте результат перед повторной отправкой.',
    draft_send_rejected: 'Почтовый сервер отклонил отправку. Проверьте адресатов и содержимое письма.',
    draft_scheduling_disabled: 'Отправка по расписанию недоступна на этом сервере.',
    draft_migration_paused: 'Автоматический перенос черновиков временно приостановлен.',
    draft_attachment_not_found: 'Вложение общего черновика недоступно.',
    draft_not_found: 'Общий черновик недоступен. Обновите список черновиков.',
    draft_quota_exceeded: 'Хранилище общих черновиков заполнено или превышен размер вложений.',
    mail_method_epoch_changed: 'Способ подключения ящика изменился. Откройте черновик заново.',
  }),
);

/** A refusal by the sync service, or by this program on its behalf. */
export class SharedDraftError extends UserError {
  readonly status: number;

  /** Status 409 means that the draft has changed since the user last saw it. */
  constructor(code: string | undefined, status = 409) {
    const unnamed = status === 401 ? 'Войдите в Velmora Sync.' : 'Операция с общим черновиком не выполнена.';
    super(TEXTS.get(code ?? '') ?? unnamed, { code });
    this.name = 'SharedDraftError';
    this.status = status;
  }
}

/** Returns whether the request was certainly not carried out. After any other failure that is unknown. */
export function isRefusal(error: unknown): error is SharedDraftError {
  return error instanceof SharedDraftError && error.status < 500;
}

/** Returns whether to try again later: the service can't be reached or is overloaded, or the session has ended. */
export const isOutOfReach = (error: unknown) =>
  error instanceof SharedDraftError
    ? (error.status >= 500 && error.code !== 'draft_scheduling_disabled') ||
      error.status === 429 ||
      error.status === 401
    : errorCode(error) === 'SYNC_NETWORK';

export const isMissing = (error: unknown) => error instanceof SharedDraftError && error.status === 404;
