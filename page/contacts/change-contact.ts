import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import { takesMail } from '../../shared/mail/folder.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import type { AddressBookChange } from '../../shared/sync/address-book.ts';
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
  /** Absent when this build has no rules. */
  bridge: Pick<Required<DesktopBridge>, 'getMailRules' | 'setMailRules' | 'listFolders'> | undefined;
  /** As the dialog showed them when the user chose. */
  shownRules: readonly MailRule[] | undefined;
  onRules: (rules: MailRule[]) => void;
  reloadRules: () => void;
  /** Under which the contact was known before another device deleted it. Its rule comes along to the new id. */
  formerId?: string | undefined;
  /** Changes the address book. */
  apply: (change: ContactChange) => Promise<void>;
};

/**
 * Saves or deletes a contact together with the rule for its folder. `choice` is absent when the user left the folder
 * alone. The rule goes first, and comes back when the book can't be changed: the other way round a failure would leave
 * a rule for an address that nobody sees any more.
 */
export async function mutateWithContactRule(
  change: ContactChange,
  choice: FolderChoice | undefined,
  { bridge, shownRules, onRules, reloadRules, formerId, apply }: Dependencies,
): Promise<void> {
  const contact = change.kind === 'save-contact' ? change.contact : change.base;
  const chosen = change.kind === 'save-contact' ? choice : undefined;
  // Another device that changes the address knows nothing of the rules of this one.
  const shown = findContactFolderRule(shownRules, formerId ?? contact.id);
  const ruleAddress = shown?.from ?? contact.email;
  const isMoved =
    change.base !== null && (change.base.email !== contact.email || ruleAddress !== contact.email);
  const isRenewed = formerId !== undefined && shown !== undefined;
  const isTouched =
    change.kind === 'delete-contact' ||
    isMoved ||
    isRenewed ||
    (chosen && (chosen.path !== '' || change.base));
  if (!bridge || !isTouched) return apply(change);

  if (chosen?.path) {
    const folders = await bridge.listFolders(chosen.accountId);
    if (!folders.some((folder) => folder.path === chosen.path && takesMail(folder))) {
      throw new Error('Папка недоступна. Выберите другую папку или снимите привязку.');
    }
  }
  const rules = await bridge.getMailRules();
  onRules(rules);
  const current = findContactFolderRule(rules, formerId ?? contact.id);
  if (chosen && !sameContactFolderRule(current, shown)) {
    throw new Error(
      'Привязка изменилась на другом устройстве. Проверьте выбор папки и повторите сохранение.',
    );
  }
  let next: MailRule | undefined;
  if (chosen?.path) next = contactFolderRule(contact, chosen);
  else if (!chosen && change.kind === 'save-contact' && current) {
    next = { ...current, id: contact.id, from: contact.email };
  }
  if (sameContactFolderRule(current, next) && current?.id === next?.id) return apply(change);

  const written = await bridge.setMailRules(replaceContactFolderRule(rules, formerId ?? contact.id, next));
  onRules(written);
  const ruleOf = (list: readonly MailRule[]) => findContactFolderRule(list, contact.id);
  try {
    await apply(change);
  } catch (failure) {
    try {
      const latest = await bridge.getMailRules();
      if (!sameContactFolderRule(ruleOf(latest), ruleOf(written))) throw failure;
      onRules(await bridge.setMailRules(replaceContactFolderRule(latest, contact.id, current)));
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
