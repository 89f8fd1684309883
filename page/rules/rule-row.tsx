/*
 * Draws one rule of the list with its controls. The row keeps no state: switching, moving and
 * deleting each build a new array from `rules` and pass it to `onSave`, while editing only reports
 * the rule. It relies on the display order, in which the rules of contacts follow the ordinary
 * ones.
 */
import { ArrowDown, ArrowUp, Pencil, Trash2 } from 'lucide-react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { colorAt } from '../accounts/account-colors.ts';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { formatCount } from '../kit/format.ts';
import { focusField } from '../kit/hands/focus.ts';
import { EntryRow } from '../kit/lists/entry-row.tsx';
import { RULE_ACTION_LABELS } from './edited-rule.ts';

/**
 * The whole list is passed, and not just the rule, because each change saves a complete array and
 * the arrows depend on the neighbours. `index` counts from zero, in the order shown.
 */
type Props = {
  rules: readonly MailRule[];
  index: number;
  accounts: readonly PublicMailAccount[];
  busy: boolean;
  /** Set when the form of this rule has just closed. */
  wasEdited: boolean;
  onSave: (rules: MailRule[]) => void;
  onEdit: (rule: MailRule) => void;
};

/** One row of the list. A contact's rule can only be removed here; it is edited in the address book. */
export function RuleRow({ rules, index, accounts, busy, wasEdited, onSave, onEdit }: Props) {
  const rule = rules[index];
  // An index outside the list draws nothing.
  if (!rule) return null;
  const { accountId, enabled, action, destination, fromMatch, outcome } = rule;
  const number = index + 1;
  // This is -1 when the rule's account isn't in the list. `accounts[-1]` is then `undefined`, so
  // no address is shown and the row can still be used.
  const place = accounts.findIndex(({ id }) => id === accountId);
  // `number` is one more than `index`, so it is also the index of the following rule. On the last
  // row this gives `undefined`, which disables the down arrow.
  const next = rules[number];

  // `with` and `toSpliced` return copies, so the array in the store isn't altered before the save
  // succeeds. Moving up swaps the pair that starts at the previous row, and moving down swaps the
  // pair that starts here. A rule can't move below a contact's rule, because the list would be put
  // back in order after saving. For a contact's rule the switch is disabled, and the arrows and
  // the pencil are missing.
  return (
    <EntryRow
      mark={<span className="rule-number">{number}</span>}
      title={<Condition {...rule} />}
      detail={
        <>
          <i className="dot" style={{ '--chip': colorAt(place) }} />
          {accounts[place]?.email} · {fromMatch ? 'Папка контакта' : RULE_ACTION_LABELS[action]}
          {destination && ` · ${destination}`}
          {outcome && (
            <span className={outcome.error ? 'rule-outcome bad' : 'rule-outcome'}>
              {outcome.error ?? `Обработано писем: ${formatCount(outcome.succeeded)}`}
            </span>
          )}
        </>
      }
      actions={
        <>
          <input
            type="checkbox"
            role="switch"
            className="switch"
            aria-label={`Включить правило ${number}`}
            aria-checked={enabled}
            checked={enabled}
            disabled={busy || fromMatch !== undefined}
            onChange={() => onSave(rules.with(index, { ...rule, enabled: !enabled }))}
          />
          {!fromMatch && (
            <>
              <IconButton
                label={`Поднять правило ${number}`}
                disabled={busy || index === 0}
                onClick={() => onSave(swapped(rules, index - 1))}
              >
                <ArrowUp />
              </IconButton>
              <IconButton
                label={`Опустить правило ${number}`}
                disabled={busy || !next || next.fromMatch !== undefined}
                onClick={() => onSave(swapped(rules, index))}
              >
                <ArrowDown />
              </IconButton>
              <IconButton
                label={`Изменить правило ${number}`}
                ref={wasEdited ? focusField : undefined}
                disabled={busy}
                onClick={() => onEdit(rule)}
              >
                <Pencil />
              </IconButton>
            </>
          )}
          <IconButton
            label={`Удалить правило ${number}`}
            className="danger"
            disabled={busy}
            onClick={() => onSave(rules.toSpliced(index, 1))}
          >
            <Trash2 />
          </IconButton>
        </>
      }
    />
  );
}

/**
 * Shows the sender, the subject or both; the dot between them appears only when both are filled
 * in.
 */
function Condition({ from, subject }: MailRule) {
  return (
    <>
      {from && (
        <>
          От <b>{from}</b>
        </>
      )}
      {from && subject && ' · '}
      {subject && (
        <>
          Тема содержит «<b>{subject}</b>»
        </>
      )}
    </>
  );
}

/** Swaps the rule at `index` with the next one. */
function swapped(rules: readonly MailRule[], index: number): MailRule[] {
  // Builds a new array from the part before the pair, the reversed pair and the rest. With A, B, C
  // and index 1, these are A, then C and B, then nothing. At the last index the pair has one rule
  // and the order stays the same. The index must not be negative, because `slice` would count it
  // from the end; the up arrow is disabled on the first row for that reason.
  return [...rules.slice(0, index), ...rules.slice(index, index + 2).reverse(), ...rules.slice(index + 2)];
}
