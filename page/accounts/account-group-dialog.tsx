import { type FormEvent, useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { AccountGroup } from '../../shared/accounts/account-group.ts';
import type { SaveAccountGroupInput } from '../../shared/accounts/operations.ts';
import { EmojiColorField, editedBadge } from '../emoji/emoji-color-field.tsx';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { useSingleAction } from '../kit/state/single-action.ts';
import { groupChain, groupPath } from '../model/account-groups.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import './account-forms.css';

type Props = {
  /** Undefined for a new group. */
  group: AccountGroup | undefined;
  groups: readonly AccountGroup[];
  accounts: readonly PublicMailAccount[];
  onSave: (input: SaveAccountGroupInput) => Promise<void>;
  onClose: () => void;
};

export default function GroupDialog({ workspace, request, onClose }: DialogProps<'group'>) {
  const { accounts, accountGroups } = useWorkspace().state.snapshot;
  return (
    <AccountGroupDialog
      group={request.group}
      groups={accountGroups}
      accounts={accounts}
      onSave={async (input) => {
        await workspace.accounts.saveGroup(input, request.group);
        onClose();
      }}
      onClose={onClose}
    />
  );
}

export function AccountGroupDialog({ group, groups, accounts, onSave, onClose }: Props) {
  const [name, setName] = useState(group?.name ?? '');
  const [mark, setMark] = useState(editedBadge(group));
  const [parentId, setParentId] = useState(group?.parentId ?? null);
  const [members, setMembers] = useState<ReadonlySet<string>>(new Set(group?.accountIds));
  const { busy, failure, run } = useSingleAction();

  function submit(event: FormEvent) {
    event.preventDefault();
    const accountIds = accounts.map(({ id }) => id).filter((id) => members.has(id));
    void run(() =>
      onSave({
        ...(group && { id: group.id }),
        name: name.trim(),
        emoji: mark.emoji.trim(),
        color: mark.color,
        parentId,
        accountIds,
      }),
    );
  }

  return (
    <Modal title={group ? 'Редактирование группы' : 'Новая группа аккаунтов'} busy={busy} onClose={onClose}>
      <form onSubmit={submit}>
        <TextField
          label="Название группы"
          required
          maxLength={80}
          value={name}
          disabled={busy}
          onChange={setName}
        />
        <EmojiColorField value={mark} onChange={setMark} disabled={busy} />
        <label className="field">
          Родительская группа
          <select
            value={parentId ?? ''}
            disabled={busy}
            onChange={({ target }) => setParentId(target.value || null)}
          >
            <option value="">Без родительской группы</option>
            {possibleParents(group, groups).map(({ id, path }) => (
              <option key={id} value={id}>
                {path}
              </option>
            ))}
          </select>
        </label>
        <fieldset className="member-choices" disabled={busy}>
          <legend>Аккаунты в этой группе</legend>
          {groups.some((other) => group && other.parentId === group.id) && (
            <p className="note">Письма из подгрупп автоматически входят в ленту группы.</p>
          )}
          {accounts.length === 0 && (
            <p className="note">Подключите почту, чтобы добавить аккаунты в группу.</p>
          )}
          {accounts.map(({ id, email, displayName }) => (
            <label key={id} className="check">
              <input
                type="checkbox"
                checked={members.has(id)}
                onChange={() => setMembers(members.symmetricDifference(new Set([id])))}
              />
              <span>
                {displayName && displayName !== email && <b>{displayName}</b>} {email}
              </span>
            </label>
          ))}
        </fieldset>
        {failure && <InlineError>{failure}</InlineError>}
        <FormButtons busy={busy} disabled={name.trim() === ''} onCancel={onClose}>
          {busy ? 'Сохраняем…' : 'Сохранить'}
        </FormButtons>
      </form>
    </Modal>
  );
}

/** All groups except the edited one and its subgroups. */
function possibleParents(group: AccountGroup | undefined, groups: readonly AccountGroup[]) {
  const byId = new Map(groups.map((candidate) => [candidate.id, candidate]));
  return groups
    .map(({ id }) => ({ id, chain: groupChain(id, byId) }))
    .filter(({ chain }) => !chain.some(({ id }) => id === group?.id))
    .map(({ id, chain }) => ({ id, path: groupPath(chain) }));
}
