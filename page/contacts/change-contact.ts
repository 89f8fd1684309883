import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { AddressBookChange } from '../../shared/contacts/address-book.ts';
import { takesMail } from '../../shared/mail/folder.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { addressBookErrorText } from './address-book-error.ts';
import {
  contactFolderRule,
  type FolderChoice,
  findContactFolderRule,
  replaceContactFolderRule,
  sameContactFolderRule,
} from './contact-folder-rule.ts';

export type ContactChange = Extract<AddressBookChange, { kind: 'save-contact' | 'delete-contact' }>;

type Dependencies = {
  bridge: Pick<DesktopBridge, 'getMailRules' | 'setMailRules' | 'listFolders'>;
  /** The rules that the user saw when choosing a folder. */
  shownRules: readonly MailRule[] | undefined;
  onRules: (rules: MailRule[]) => void;
  reloadRules: () => void;
  /** The contact's former id, if another device has deleted it. Its rule moves to the new id. */
  formerId?: string | undefined;
  apply: (change: ContactChange) => Promise<void>;
};

/**
 * Saves or deletes a contact together with the rule for its folder. `choice` is undefined for deletions and if the
 * folder wasn't changed. The rule is changed first and restored if the book can't be changed; the other order could
 * leave a rule for an address that is no longer visible.
 */
export async function mutateWithContactRule(
  change: ContactChange,
  choice: FolderChoice | undefined,
  { bridge, shownRules, onRules, reloadRules, formerId, apply }: Dependencies,
): Promise<void> {
  const { id } = change.kind === 'save-contact' ? change.contact : change.base;
  const ruleId = formerId ?? id;
  const shown = findContactFolderRule(shownRules, ruleId);
  if (!concernsRule(change, choice, shown)) return apply(change);

  if (choice?.path) {
    const folders = await bridge.listFolders(choice.accountId);
    if (!folders.some((folder) => folder.path === choice.path && takesMail(folder))) {
      throw new Error('Папка недоступна. Выберите другую папку или снимите привязку.');
    }
  }
  const rules = await bridge.getMailRules();
  onRules(rules);
  const current = findContactFolderRule(rules, ruleId);
  if (choice && !sameContactFolderRule(current, shown)) {
    throw new Error(
      'Привязка изменилась на другом устройстве. Проверьте выбор папки и повторите сохранение.',
    );
  }
  const next = ruleAfter(change, choice, current);
  if (sameContactFolderRule(current, next)) return apply(change);

  const written = await bridge.setMailRules(replaceContactFolderRule(rules, ruleId, next));
  onRules(written);
  const ruleOf = (list: readonly MailRule[]) => findContactFolderRule(list, id);
  try {
    await apply(change);
  } catch (failure) {
    try {
      const latest = await bridge.getMailRules();
      if (!sameContactFolderRule(ruleOf(latest), ruleOf(written))) throw failure;
      onRules(await bridge.setMailRules(replaceContactFolderRule(latest, id, current)));
    } catch {
      reloadRules();
      throw new Error(
        `${addressBookErrorText(failure)} Не удалось восстановить прежнюю привязку. Проверьте её в правилах почты.`,
        { cause: failure },
      );
    }
    throw failure;
  }
}

function concernsRule(
  change: ContactChange,
  choice: FolderChoice | undefined,
  rule: MailRule | undefined,
): boolean {
  if (change.kind === 'delete-contact') return true;
  const { base, contact } = change;
  const isReaddressed = base !== null && base.email !== contact.email;
  // Another device may have changed the address without updating this rule.
  const isOutdated = rule !== undefined && (rule.id !== contact.id || rule.from !== contact.email);
  const isChosen = choice !== undefined && (choice.path !== '' || base !== null);
  return isReaddressed || isOutdated || isChosen;
}

function ruleAfter(
  change: ContactChange,
  choice: FolderChoice | undefined,
  current: MailRule | undefined,
): MailRule | undefined {
  if (change.kind === 'delete-contact') return undefined;
  const { contact } = change;
  if (choice) return choice.path ? contactFolderRule(contact, choice) : undefined;
  return current && { ...current, id: contact.id, from: contact.email };
}
