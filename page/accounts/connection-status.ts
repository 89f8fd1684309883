import type { CloudConnectionStatus, PublicMailAccount } from '../../shared/accounts/account.ts';

/** How a mailbox stands that is connected on all devices. */
export const CLOUD_STATUS_LABELS: Readonly<Record<CloudConnectionStatus, string>> = {
  connected: 'Подключён на всех устройствах',
  reconnect_required: 'Требуется повторный вход',
  disconnected: 'Отключён на всех устройствах',
};

/** Nothing but a new sign-in in the account's settings opens the mailbox. */
export function needsSignIn({ cloudConnection, oauth, authRequired }: PublicMailAccount): boolean {
  if (cloudConnection) return cloudConnection.status !== 'connected';
  return authRequired === true || oauth?.needsAuthorization === true;
}
