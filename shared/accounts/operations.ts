import { operation } from '../bridge/operation.ts';
import type { MicrosoftConfiguration, PublicMailAccount } from './account.ts';
import type { AccountGroup } from './account-group.ts';
import type { Badge } from './badge.ts';
import type { BrowserSignInProvider, MailProviderKey, ServerConfig } from './presets.ts';

export type AddAccountInput = Badge & {
  provider: MailProviderKey;
  email: string;
  displayName?: string;
  password: string;
  username?: string;
  imap?: ServerConfig;
  smtp?: ServerConfig;
};
export type UpdateAccountInput = Badge & {
  id: string;
  displayName?: string;
  username?: string;
  password?: string;
  imap?: ServerConfig;
  smtp?: ServerConfig;
};
export type SaveAccountGroupInput = Badge & {
  id?: string;
  name: string;
  parentId: string | null;
  accountIds: string[];
};
type RailFavoritesInput =
  { initialize: true; accountIds: string[] } | { accountId: string; favorite: boolean };
export type ConnectMicrosoftInput = Badge &
  MicrosoftConfiguration & { id?: string; email: string; displayName?: string };

export const accountOperations = {
  addAccount: operation<AddAccountInput, PublicMailAccount>(),
  updateAccount: operation<UpdateAccountInput, PublicMailAccount>(),
  useMailAppPassword: operation<{ accountId: string; password: string }, PublicMailAccount>(),
  copyAccountEmail: operation<string, void>(),
  removeAccount: operation<string, void>(),
  saveAccountGroup: operation<SaveAccountGroupInput, AccountGroup>(),
  setRailFavoriteAccounts: operation<RailFavoritesInput, void>(),
  connectMicrosoft: operation<ConnectMicrosoftInput, PublicMailAccount>(),
  cancelMicrosoftAuth: operation<void, void>(),
  connectMailOAuth: operation<{ provider: BrowserSignInProvider }, PublicMailAccount>(),
  reconnectMailOAuth: operation<{ accountId: string }, PublicMailAccount>(),
  cancelMailOAuth: operation<void, void>(),
};
