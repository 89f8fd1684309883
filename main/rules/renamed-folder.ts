import { mailRules } from '../../shared/rules/mail-rule.ts';
import type { ProfileStore } from '../profile/profile-document.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  /** Fetches settings changed on other computers. */
  askSettings(): Promise<void>;
};

/**
 * Finds the new name of a folder that another computer has just renamed. Its rules are updated with the folder, so
 * they contain the new name.
 */
export function createRenamedFolders({ load, askSettings }: Dependencies) {
  const rulesOf = async (accountId: string) => {
    const { mailRules: stored, accounts } = await load();
    return mailRules(stored, accounts).filter((rule) => rule.accountId === accountId);
  };
  return async (accountId: string, path: string): Promise<string | undefined> => {
    const into = (await rulesOf(accountId)).filter(({ destination }) => destination === path);
    if (into.length === 0) return undefined;
    await askSettings();
    const followed = (await rulesOf(accountId)).find(
      ({ id, destination }) => destination !== path && into.some((rule) => rule.id === id),
    );
    return followed?.destination;
  };
}
