import { mailRules } from '../../shared/rules/mail-rule.ts';
import type { ProfileStore } from '../profile/profile-document.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  /** Fetches what other computers have changed. */
  syncSettings(): Promise<void>;
};

/**
 * Returns a function that finds the new name of a folder which another computer has just renamed. The rules that move
 * letters there were changed together with the folder, so that they tell it.
 */
export function createRenamedFolders({ load, syncSettings }: Dependencies) {
  const rulesOf = async (accountId: string) => {
    const { mailRules: stored, accounts } = await load();
    return mailRules(stored, accounts).filter((rule) => rule.accountId === accountId);
  };
  /** The former folders of the rules that have told a new name, by rule. Later moves find these rules changed already. */
  const formerFolders = new Map<string, string>();

  return async (accountId: string, path: string): Promise<string | undefined> => {
    const rules = await rulesOf(accountId);
    const rule =
      rules.find(({ destination }) => destination === path) ??
      rules.find(({ id }) => formerFolders.get(id) === path);
    if (!rule) return undefined;
    if (rule.destination === path) await syncSettings();
    const now = (await rulesOf(accountId)).find(({ id }) => id === rule.id)?.destination;
    if (now === undefined || now === path) return undefined;
    const { mailFolderCatalogs } = await load();
    const known = mailFolderCatalogs?.[accountId]?.folders.map((folder) => folder.path) ?? [];
    // If both folders were there before, none was renamed: only the rule was changed.
    if (known.includes(path) && known.includes(now)) return undefined;
    formerFolders.set(rule.id, path);
    return now;
  };
}
