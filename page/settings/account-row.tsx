/*
 * Turns an account into a settings row with its mark, name, connection state, archive progress and
 * the buttons that apply to it. The appearance stored in the snapshot is combined with the account
 * first, and the mark and the title are drawn from the result. The dialogs open through the
 * workspace with the account id, while a removal goes up to the parent, which asks the user and
 * carries it out.
 */
import { Image as ImageIcon, LoaderCircle, Settings, Signature, Trash2 } from 'lucide-react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { SyncPublicState } from '../../shared/sync/public-state.ts';
import { colorAt } from '../accounts/account-colors.ts';
import { CLOUD_STATUS_LABELS } from '../accounts/connection-status.ts';
import { applyMailboxAppearance } from '../accounts/mailbox-appearance.ts';
import { archiveProgress } from '../archive/mail-archive-section.tsx';
import type { useMailArchiveStatus } from '../archive/mail-archive-status.ts';
import { Chip } from '../kit/controls/chip.tsx';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { EntryRow } from '../kit/lists/entry-row.tsx';
import { useWorkspace } from '../workspace/workspace.ts';

type Props = {
  account: PublicMailAccount;
  /**
   * The index in the list, which picks a colour when the account has none. Removing an earlier
   * account shifts it, so such a colour can change.
   */
  position: number;
  archive: ReturnType<typeof useMailArchiveStatus>['status'];
  disabled: boolean;
  /**
   * True while the removal is running, not after it; the spinner then replaces the bin.
   */
  isRemoved: boolean;
  onRemove: () => void;
};

export function AccountRow({ account, position, archive, disabled, isRemoved, onRemove }: Props) {
  const { workspace, state } = useWorkspace();
  const { mailboxAppearance, sync } = state.snapshot;
  const { id, email } = account;
  const { displayName, emoji, color } = applyMailboxAppearance(account, mailboxAppearance[id]);
  // An empty display name falls back to the address as well, which ?? wouldn't do.
  const name = displayName || email;
  // This can be undefined even while the archive is enabled, so archiveProgress has to accept a
  // missing copy.
  const copy = archive?.accounts.find(({ accountId }) => accountId === id);
  // An account with a cloud connection gets the remove button only once isReleased is set; one
  // without a connection gets it in any case.
  return (
    <EntryRow
      mark={<Chip name={name} emoji={emoji} color={color || colorAt(position)} />}
      title={name}
      detail={
        <>
          <SignInState account={account} />
          {archive?.enabled && (
            <>
              <br />
              {archiveProgress(copy)}
            </>
          )}
        </>
      }
      actions={
        <>
          <IconButton
            label={`Настроить аккаунт ${email}`}
            disabled={disabled}
            onClick={() => workspace.openModal('accountSettings', { accountId: id })}
          >
            <Settings />
          </IconButton>
          {hasSenderName(account, sync) && (
            <IconButton
              label={`Имя отправителя для ${email}`}
              disabled={disabled}
              onClick={() => workspace.openModal('senderName', { accountId: id })}
            >
              <Signature />
            </IconButton>
          )}
          <IconButton
            label={`Внешние изображения для ${email}`}
            disabled={disabled}
            onClick={() => workspace.openModal('externalImages', { accountId: id })}
          >
            <ImageIcon />
          </IconButton>
          {(!account.cloudConnection || account.isReleased) && (
            <IconButton
              label={`Удалить аккаунт ${email}`}
              className="danger"
              disabled={disabled}
              onClick={onRemove}
            >
              {isRemoved ? <LoaderCircle className="spin" /> : <Trash2 />}
            </IconButton>
          )}
        </>
      }
    >
      {/* For a mailbox that is no longer opened here, the line above explains everything. */}
      {copy?.error && !account.isReleased && <InlineError>Локальный архив. {copy.error}</InlineError>}
    </EntryRow>
  );
}

/** The address, or the reason why no mail arrives. */
function SignInState({ account }: { account: PublicMailAccount }) {
  const { email, cloudConnection, oauth, authRequired } = account;
  // The cloud connection takes precedence: if there is one, the sign-in flags below aren't looked
  // at. Its label is always shown, but only reconnect_required makes it stand out.
  if (cloudConnection) {
    const { status } = cloudConnection;
    const label = CLOUD_STATUS_LABELS[status];
    return (
      <>
        {email} · {status === 'reconnect_required' ? <span className="attention">{label}</span> : label}
      </>
    );
  }
  // Both needs can apply at once. The line then shows the address and both texts, separated by
  // dots; with neither, the address stands alone.
  const needs = [
    ...(oauth?.needsAuthorization ? ['Нужен вход Microsoft'] : []),
    ...(authRequired ? ['Требуется повторный вход'] : []),
  ];
  return (
    <>
      {email}
      {needs.length > 0 && (
        <>
          {' · '}
          <span className="attention">{needs.join(' · ')}</span>
        </>
      )}
    </>
  );
}

/** The sender name is stored with the shared settings, so it can be edited only while these can be read. */
function hasSenderName({ cloudConnection }: PublicMailAccount, sync: SyncPublicState): boolean {
  // The first condition guards the reading of the status in the second. All five must hold, so a
  // locked data key hides the button even while the sync is connected.
  return (
    cloudConnection !== undefined &&
    cloudConnection.status !== 'disconnected' &&
    sync.connected &&
    !sync.dataKeyLocked &&
    !sync.dataKeyUnavailable
  );
}
