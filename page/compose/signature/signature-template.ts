/*
 * Works out which signature template applies to an account and fills it in. An account's own
 * choice comes first, then the closest group around it that has a template. Rendering replaces the
 * variables with the account's data and drops text and links that end up unusable.
 */
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { AccountGroup } from '../../../shared/accounts/account-group.ts';
import {
  type AccountSignatureFields,
  isSignatureUrl,
  SIGNATURE_VARIABLE,
  type SignatureBlock,
  type SignatureSettings,
  type SignatureTemplate,
} from '../../../shared/compose/signature.ts';
import { groupChain } from '../../model/account-groups.ts';

const EMPTY_SIGNATURE_FIELDS: AccountSignatureFields = { title: '', website: '', personalUrl: '' };

type SignatureGroup = { id: string; name: string; depth: number };

/** Returns every group that contains the account, directly or through subgroups, the closest first. */
export function listSignatureGroups(groups: readonly AccountGroup[], accountId: string): SignatureGroup[] {
  const byId = new Map(groups.map((group) => [group.id, group]));
  // Keyed by id, so a parent shared by two of the account's groups is listed once.
  const found = new Map<string, SignatureGroup>();
  for (const group of groups) {
    if (!group.accountIds.includes(accountId)) continue;
    for (const { id } of groupChain(group.id, byId)) {
      const chain = groupChain(id, byId);
      // Depth counts the groups above this one. For an account in subgroup B of A, B has depth 1
      // and A has 0, so B is sorted first.
      found.set(id, { id, name: signatureGroupName(chain), depth: chain.length - 1 });
    }
  }
  // Groups of equal depth are ordered by name and then by id, so the order of the input doesn't
  // decide which template is inherited.
  return [...found.values()].sort(
    (a, b) => b.depth - a.depth || a.name.localeCompare(b.name, 'ru') || (a.id < b.id ? -1 : 1),
  );
}

export const signatureGroupName = (chain: readonly AccountGroup[]) =>
  chain.map(({ name }) => name).join(' / ');

/** Returns the template for an account that has not chosen one itself. */
export function inheritedTemplateId(
  settings: SignatureSettings,
  groups: readonly AccountGroup[],
  accountId: string,
): string | undefined {
  // Groups without an entry are passed over, so a subgroup takes the template of the nearest group
  // that has one.
  const group = listSignatureGroups(groups, accountId).find(({ id }) => Object.hasOwn(settings.groups, id));
  return group && settings.groups[group.id];
}

/** Returns the default template for letters of this account; null if the account wants none. */
export function defaultSignatureTemplateId(
  settings: SignatureSettings,
  groups: readonly AccountGroup[],
  accountId: string,
): string | null | undefined {
  // Compared with undefined on purpose: with ??, a choice of null would fall through to the
  // group's template.
  const own = signatureFields(settings, accountId).templateId;
  return own === undefined ? inheritedTemplateId(settings, groups, accountId) : own;
}

export function signatureFields({ accounts }: SignatureSettings, accountId: string): AccountSignatureFields {
  const fields = Object.hasOwn(accounts, accountId) ? accounts[accountId] : undefined;
  return fields ?? EMPTY_SIGNATURE_FIELDS;
}

/** Fills in a template for one account. Blocks without content are left out. */
export function renderSignatureTemplate(
  { blocks }: SignatureTemplate,
  { email, displayName }: Pick<PublicMailAccount, 'email' | 'displayName'>,
  { title, website, personalUrl }: AccountSignatureFields = EMPTY_SIGNATURE_FIELDS,
): SignatureBlock[] {
  const values: Record<string, string> = { email, displayName, title, website, personalUrl };
  // A variable without a value becomes empty text. A text block of just {{title}} is therefore
  // dropped when the account has no title.
  const fill = (text: string) =>
    text.replaceAll(SIGNATURE_VARIABLE, (_, variable: string) => values[variable] ?? '').trim();
  return blocks.flatMap((block): SignatureBlock[] => {
    if (block.type === 'image') return [block];
    const text = fill(block.text);
    if (block.type === 'text') return text ? [{ ...block, text }] : [];
    const href = fill(block.href);
    // The address is checked after filling in, since a variable may supply all of it. A link with
    // empty text is kept, and the preview then shows its address.
    return isSignatureUrl(href) ? [{ ...block, text, href }] : [];
  });
}
