import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { SettingsPlan } from '../planner/account-auto-sync.ts';
import { refFor } from './sync-settings.ts';
import type { CopiedSetting } from './synced-setting.ts';
import { copiedSettings, type SyncSettings } from './synced-settings.ts';
import { createChoice, type MergeTerms, versionsOf } from './three-way.ts';

/**
 * The settings of a computer that has never shared any together with those of the server copy. What only one of them has
 * goes in; where both set the same thing, the others of the user are used to the service's version.
 */
export function joinSettings(
  own: SyncSettings,
  web: SyncSettings,
  accounts: readonly Pick<MailAccount, 'email'>[],
): SettingsPlan {
  const terms: MergeTerms = {
    choose: createChoice('browser'),
    preferred: 'browser',
    mailboxes: new Set(accounts.map(refFor)),
    isFirst: true,
  };
  const plan: SettingsPlan = { pull: {}, push: {}, joined: {}, conflicts: [] };
  for (const name of Object.keys(copiedSettings) as (keyof SyncSettings)[]) {
    if (!own[name] && !web[name]) continue;
    const setting = copiedSettings[name] as CopiedSetting<object>;
    const { empty } = setting;
    try {
      const versions = versionsOf(empty, own[name] ?? empty, web[name] ?? empty);
      Object.assign(plan.joined, { [name]: setting.merge(versions, terms) });
    } catch {
      // Together they are more than a profile holds: the user chooses.
      plan.conflicts.push(name);
    }
  }
  return plan;
}
