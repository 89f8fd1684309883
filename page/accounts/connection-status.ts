import type { CloudConnectionStatus } from '../../shared/accounts/account.ts';

/** How a mailbox stands that is connected on all devices. */
export const CLOUD_STATUS_LABELS: Readonly<Record<CloudConnectionStatus, string>> = {
  connected: 'Подключён на всех устройствах',
  reconnect_required: 'Требуется повторный вход',
  disconnected: 'Отключён на всех устройствах',
};
