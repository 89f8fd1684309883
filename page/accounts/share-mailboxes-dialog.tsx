import { Check, CircleAlert } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { MailboxShareResult, ShareableMailbox } from '../../shared/connected/operations.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { EntryRow } from '../kit/lists/entry-row.tsx';
import { RowCheck } from '../kit/lists/row-check.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';
import './account-forms.css';

/** The limit of one request to the sync service. */
const SHARE_BATCH_MAX = 15;

const SHARE_STATUS_LABELS: Readonly<Record<MailboxShareResult['status'], string>> = {
  connected: 'Подключён на всех устройствах',
  'already-connected': 'Уже подключён на всех устройствах',
  failed: 'Не удалось подключить',
};

/** Connects several mailboxes of this computer for all devices at once. */
export default function ShareMailboxesDialog(props: DialogProps<'shareMailboxes'>) {
  const { workspace, request, onClose } = props;
  const { mailboxes, syncOwner, syncEmail } = request;
  const isOwnerCurrent = isSignedIn(useWorkspace().state, syncOwner);
  const [selected, setSelected] = useState<ReadonlySet<string>>(
    new Set(mailboxes.length > SHARE_BATCH_MAX ? [] : mailboxes.map(({ id }) => id)),
  );
  const [results, setResults] = useState<ReadonlyMap<string, MailboxShareResult>>(new Map());
  const { busy, failure, run } = useSingleAction();
  const done = useRef<HTMLButtonElement>(null);
  const next = useRef<HTMLButtonElement>(null);

  const hasResults = results.size > 0;
  const failed = mailboxes.filter(({ id }) => results.get(id)?.status === 'failed');
  const targets = hasResults ? failed : mailboxes.filter(({ id }) => selected.has(id));
  const hasFailed = failed.length > 0;

  useEffect(() => {
    if (hasResults && !busy) (hasFailed ? next : done).current?.focus();
  }, [hasResults, hasFailed, busy]);

  const share = () =>
    run(async () => {
      const bridge = requireDesktopBridge();
      const available = new Set((hasResults ? await stillThere(bridge) : targets).map(({ id }) => id));
      if (!isSignedIn(workspace.get(), syncOwner)) return;
      const accountIds = targets.map(({ id }) => id).filter((id) => available.has(id));
      if (accountIds.length === 0) {
        // An unreachable service also gives an empty list.
        const isThere = await bridge.checkSyncConnectivity();
        throw new Error(
          isThere
            ? 'Выбранные ящики больше недоступны для подключения. Вернитесь к списку аккаунтов.'
            : 'Не удалось связаться с Velmora Sync. Проверьте подключение к интернету.',
        );
      }
      const answered = await bridge.shareMailboxes({ accountIds, syncOwner });
      const latest = targets.map(({ id }) => {
        return [
          id,
          answered.find(({ accountId }) => accountId === id) ?? unanswered(id, available.has(id)),
        ] as const;
      });
      const earlier = [...results].filter(([id]) => !targets.some((target) => target.id === id));
      setResults(new Map([...earlier, ...latest]));
      await workspace.refreshStateSnapshot();
    });

  return (
    <Modal
      inPlace
      title="Подключить ящики на всех устройствах"
      busy={busy}
      onClose={onClose}
      footer={
        <>
          <span className="start note" role="status">
            {hasResults && !busy && `Подключено ящиков: ${results.size - failed.length} из ${results.size}`}
          </span>
          <button ref={done} type="button" className="button" disabled={busy} onClick={onClose}>
            {hasResults ? 'Готово' : 'Отмена'}
          </button>
          {(!hasResults || hasFailed) && (
            <button
              ref={next}
              type="button"
              className="button primary"
              disabled={busy || !isOwnerCurrent || targets.length === 0}
              onClick={share}
            >
              {hasResults ? 'Повторить неудачные' : 'Подключить выбранные'}
            </button>
          )}
        </>
      }
    >
      <p>
        Выбранные ящики откроются в браузере и на других устройствах после входа в Velmora Sync как{' '}
        <b>{syncEmail}</b>.
      </p>
      {!hasResults && mailboxes.length > SHARE_BATCH_MAX && (
        <p className="note">Можно выбрать до {SHARE_BATCH_MAX} ящиков за раз.</p>
      )}
      <ul className="entries share-mailboxes">
        {hasResults
          ? [...results.values()].map((result) => (
              <ResultRow
                key={result.accountId}
                mailbox={mailboxes.find(({ id }) => id === result.accountId)}
                result={result}
              />
            ))
          : mailboxes.map((mailbox) => {
              const { id, email } = mailbox;
              const isSelected = selected.has(id);
              return (
                <EntryRow
                  key={id}
                  mark={
                    <RowCheck
                      aria-label={email}
                      checked={isSelected}
                      disabled={busy || !isOwnerCurrent || (!isSelected && selected.size >= SHARE_BATCH_MAX)}
                      onChange={() => setSelected(selected.symmetricDifference(new Set([id])))}
                    />
                  }
                  title={nameOf(mailbox)}
                  detail={nameOf(mailbox) !== email && email}
                />
              );
            })}
      </ul>
      {!isOwnerCurrent && (
        <InlineError>Аккаунт Velmora Sync изменился. Откройте список ящиков заново.</InlineError>
      )}
      {busy && <ProgressLine>Подключаем ящики…</ProgressLine>}
      {failure && <InlineError>{failure}</InlineError>}
    </Modal>
  );
}

/** Includes mailboxes that were connected although the answer was lost. Trying them again reports success. */
async function stillThere(bridge: DesktopBridge): Promise<{ id: string }[]> {
  const shareable = await bridge.listShareableMailboxes();
  const { accounts } = await bridge.getState();
  return [...shareable, ...accounts.filter(({ cloudConnection }) => cloudConnection?.status === 'connected')];
}

const isSignedIn = ({ snapshot: { sync } }: WorkspaceState, syncOwner: string) =>
  sync.connected && sync.userId === syncOwner;

const nameOf = ({ displayName, email }: ShareableMailbox) => displayName || email;

function unanswered(accountId: string, wasAvailable: boolean): MailboxShareResult {
  const error = wasAvailable
    ? 'Сервер не подтвердил подключение.'
    : 'Ящик больше недоступен для подключения.';
  return { accountId, status: 'failed', error };
}

type ResultRowProps = { mailbox: ShareableMailbox | undefined; result: MailboxShareResult };

function ResultRow({ mailbox, result }: ResultRowProps) {
  if (!mailbox) return null;
  const { status, error } = result;
  const isFailed = status === 'failed';
  const label = SHARE_STATUS_LABELS[status];
  return (
    <EntryRow
      mark={isFailed ? <CircleAlert className="bad" /> : <Check className="good" />}
      title={nameOf(mailbox)}
      detail={
        <>
          {nameOf(mailbox) !== mailbox.email && (
            <>
              {mailbox.email}
              <br />
            </>
          )}
          <span className={isFailed ? 'bad' : undefined}>{error ? `${label} · ${error}` : label}</span>
        </>
      }
    />
  );
}
