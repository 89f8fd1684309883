/*
 * Creates and edits the account groups of the profile. The input's own fields are checked first;
 * whatever depends on other groups or accounts is checked inside mutate, against the profile being
 * changed. The checks use the cleaned list of publicAccountGroups, while the write starts from the
 * stored list. The list is assigned only after the last check, so a refused save leaves it as it
 * was.
 */
import { randomUUID } from 'node:crypto';
import {
  type AccountGroup,
  accountGroupFields,
  accountGroupId,
  groupDescendants,
  publicAccountGroups,
  storedAccountGroups,
} from '../../shared/accounts/account-group.ts';
import { type Badge, normalizeBadge } from '../../shared/accounts/badge.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileStore } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    accountGroups?: AccountGroup[];
  }
}

type Dependencies = { mutate: ProfileStore['mutate'] };

export function createAccountGroups({ mutate }: Dependencies) {
  return {
    async saveAccountGroup(input) {
      const fields = accountGroupFields(input);
      const badge = normalizeBadge(input);
      // An input without an id creates a group. A given id must belong to an existing group, so a
      // caller can't choose the id of a new one.
      const id = input.id === undefined ? randomUUID() : accountGroupId(input.id);
      return mutate((profile) => {
        const groups = publicAccountGroups(profile);
        const existing = groups.find((group) => group.id === id);
        if (input.id !== undefined && !existing) throw new UserError('Группа аккаунтов не найдена.');
        requireParent(groups, id, fields.parentId);
        const known = new Set(profile.accounts.map((account) => account.id));
        if (!fields.accountIds.every((accountId) => known.has(accountId))) {
          throw new UserError('Почтовый аккаунт для группы не найден.');
        }
        // Later spreads win: a badge in the input replaces the one kept from the existing group.
        const saved: AccountGroup = { id, ...fields, ...keptBadge(existing, input), ...badge };
        // The other groups keep their stored parents, which only another program version may be able to read.
        const stored = storedAccountGroups(profile);
        profile.accountGroups = existing
          ? stored.map((group) => (group.id === id ? saved : group))
          : [...stored, saved];
        // The caller gets a copy, so changing the result can't change the profile.
        return structuredClone(saved);
      });
    },
  } satisfies Partial<OperationTable>;
}

function requireParent(groups: readonly AccountGroup[], id: string, parentId: string | null): void {
  if (parentId === null) return;
  if (!groups.some((group) => group.id === parentId)) throw new UserError('Родительская группа не найдена.');
  // With group 2 under 1 and 3 under 2, the descendants of 1 are 2 and 3, so neither can become
  // its parent. A circle would leave these groups without a way up to the top level.
  if (parentId === id || groupDescendants(groups, id).some((group) => group.id === parentId)) {
    throw new UserError('Нельзя вложить группу в неё саму или её подгруппу.');
  }
}

/** Keeps the emoji or color that the input doesn't mention. An empty value removes it. */
function keptBadge(existing: AccountGroup | undefined, input: Badge): Badge {
  // Only undefined counts as not mentioned. A falsy value spreads to nothing, so the key is then
  // absent from the result.
  return {
    ...(existing?.emoji && input.emoji === undefined && { emoji: existing.emoji }),
    ...(existing?.color && input.color === undefined && { color: existing.color }),
  };
}
