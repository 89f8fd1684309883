import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { Side } from './settings-conflict.ts';
import { refFor } from './sync-settings.ts';
import type { CopiedSetting } from './synced-setting.ts';
import { copiedSettings, type SyncSettings } from './synced-settings.ts';
import { createChoice, type MergeTerms, versionsOf } from './three-way.ts';

/**
 * Settings that two computers had before they compared them. What only one of them has goes in, and so does all that can
 * stand beside the other's. The preferred side decides the rest. Unless it is their first meeting, what gives way is gone.
 */
export function joinSettings(
  own: SyncSettings,
  web: SyncSettings,
  accounts: readonly Pick<MailAccount, 'email'>[],
  preferred: Side,
  isFirst = true,
): { joined: SyncSettings; conflicts: (keyof SyncSettings)[] } {
  const mailboxes = new Set(accounts.map(refFor));
  const terms: MergeTerms = { choose: createChoice(preferred), preferred, mailboxes, isFirst };
  const joined: SyncSettings = {};
  const conflicts: (keyof SyncSettings)[] = [];
  for (const name of Object.keys(copiedSettings) as (keyof SyncSettings)[]) {
    if (!own[name] && !web[name]) continue;
    const setting = copiedSettings[name] as CopiedSetting<object>;
    const { empty } = setting;
    try {
      const versions = versionsOf(empty, own[name] ?? empty, web[name] ?? empty);
      Object.assign(joined, { [name]: setting.merge(versions, terms) });
    } catch {
      // Together they are more than a profile holds: the user chooses.
      conflicts.push(name);
    }
  }
  return { joined, conflicts };
}
