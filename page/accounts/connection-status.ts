import type { CloudConnectionStatus, PublicMailAccount } from '../../shared/accounts/account.ts';

export const CLOUD_STATUS_LABELS: Readonly<Record<CloudConnectionStatus, string>> = {
  connected: 'Подключён на всех устройствах',
  reconnect_required: 'Требуется повторный вход',
  disconnected: 'Отключён на всех устройствах',
};

/** Whether the mailbox can only be opened by signing in again in its settings. */
export function needsSignIn({ cloudConnection, oauth, authRequired }: PublicMailAccount): boolean {
  if (cloudConnection) return cloudConnection.status !== 'connected';
  return authRequired === true || oauth?.needsAuthorization === true;
}
