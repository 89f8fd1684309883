import { type FormEvent, useEffect, useState } from 'react';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import { type MailFolder, samePath } from '../../../shared/mail/folder.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { FormButtons } from '../../kit/controls/form-buttons.tsx';
import { InlineError } from '../../kit/controls/inline-error.tsx';
import { ProgressLine } from '../../kit/controls/progress-line.tsx';
import { Modal } from '../../kit/overlays/modal.tsx';
import { errorMessage } from '../../kit/process/error-message.ts';
import { useSingleAction } from '../../kit/state/single-action.ts';
import { takesNoLetters } from '../../model/standard-folders.ts';
import type { DialogProps } from '../../workspace/dialog-props.ts';
import type { Workspace } from '../../workspace/workspace.ts';
import type { Destinations } from './bulk-operations.ts';

/** The folders to choose from for one account, or the reason why they couldn't be loaded. */
type Choice = { account: PublicMailAccount; folders: { path: string; label: string }[]; error?: string };

export function MoveMessagesDialog({ workspace, request, onClose }: DialogProps<'move'>) {
  const { messages } = request;
  const { accounts } = workspace.view();
  const [choices, setChoices] = useState<Choice[]>();
  const [attempt, setAttempt] = useState(0);
  const [isLoading, setLoading] = useState(true);
  const [chosen, setChosen] = useState<Destinations>({});
  const { busy, failure, run } = useSingleAction();

  // biome-ignore lint/correctness/useExhaustiveDependencies: the dialog moves what it was opened for
  useEffect(() => {
    let shown = true;
    setLoading(true);
    const involved = accounts.filter(({ id }) => messages.some(({ accountId }) => accountId === id));
    Promise.all(involved.map((account) => loadChoice(workspace, account, messages))).then((loaded) => {
      if (!shown) return;
      setChoices(loaded);
      setLoading(false);
    });
    return () => {
      shown = false;
    };
  }, [attempt]);

  const destinations: Destinations = {};
  for (const { account, folders } of choices ?? []) {
    const path = chosen[account.id];
    if (path && folders.some((folder) => folder.path === path)) destinations[account.id] = path;
  }
  const leaving = messages.filter(({ accountId, folder }) => {
    const destination = destinations[accountId];
    return destination !== undefined && !samePath(destination, folder);
  }).length;

  function submit(event: FormEvent) {
    event.preventDefault();
    void run(async () => {
      await workspace.messages.runBulkAction(messages, 'move', destinations);
      onClose();
    });
  }

  return (
    <Modal
      title={messages.length === 1 ? 'Переместить письмо' : 'Переместить выбранные письма'}
      busy={busy}
      onClose={onClose}
    >
      <form onSubmit={submit}>
        {isLoading && <ProgressLine>Загружаем папки…</ProgressLine>}
        {choices && choices.length > 1 && (
          <p className="note">
            Выберите папку для каждого аккаунта. Если оставить поле пустым, письма этого аккаунта останутся на
            месте.
          </p>
        )}
        {choices?.map(({ account, folders, error }) => (
          <label key={account.id} className="field">
            {choices.length === 1 ? 'Папка назначения' : account.email}
            <select
              value={destinations[account.id] ?? ''}
              disabled={busy || isLoading || folders.length === 0}
              onChange={(event) => setChosen({ ...chosen, [account.id]: event.target.value })}
            >
              <option value="">{folders.length > 0 ? 'Выберите папку' : 'Нет доступных папок'}</option>
              {folders.map(({ path, label }) => (
                <option key={path} value={path}>
                  {label}
                </option>
              ))}
            </select>
            {error && <InlineError>{error}</InlineError>}
          </label>
        ))}
        {choices?.some(({ error }) => error) && (
          <button
            type="button"
            className="button"
            disabled={busy || isLoading}
            onClick={() => setAttempt(attempt + 1)}
          >
            Повторить загрузку папок
          </button>
        )}
        {failure && <InlineError>{failure}</InlineError>}
        <FormButtons busy={busy} disabled={isLoading || leaving === 0} onCancel={onClose}>
          {submitLabel(busy, leaving, messages.length)}
        </FormButtons>
      </form>
    </Modal>
  );
}

function submitLabel(moving: boolean, leaving: number, total: number): string {
  if (moving) return 'Перемещаем…';
  return leaving > 0 && leaving < total ? `Переместить ${leaving} из ${total}` : 'Переместить';
}

async function loadChoice(
  { mail, get }: Workspace,
  account: PublicMailAccount,
  messages: readonly MessageSummary[],
): Promise<Choice> {
  const own = messages.filter(({ accountId }) => accountId === account.id);
  const useful = ({ path, selectable }: Pick<MailFolder, 'path' | 'selectable'>) =>
    selectable !== false &&
    !takesNoLetters(account, path) &&
    own.some(({ folder }) => !samePath(folder, path));
  try {
    const folders = (await mail.listFolders(account.id)).filter(useful);
    return { account, folders: folders.map(({ path, name }) => ({ path, label: get().demo ? name : path })) };
  } catch (failure) {
    return { account, folders: [], error: errorMessage(failure) };
  }
}
