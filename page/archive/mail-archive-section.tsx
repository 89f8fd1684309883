/*
 * Shows the state of the local mail archive, with buttons to pause or resume the download and to
 * start it again. It keeps no state of its own: status, errors and the running action come in
 * through `archive`, and clicks go back through its `runAction`. Small functions turn the status
 * flags into text, and they have to agree on how a pause by the user and a full disk combine.
 * `archiveProgress` is separate from the section and describes a single mailbox.
 */
import { LoaderCircle, Pause, Play, RefreshCw } from 'lucide-react';
import type { ArchiveAccountStatus, MailArchiveStatus } from '../../shared/archive/operations.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { Setting } from '../kit/controls/setting.tsx';
import { formatByteSize, formatCount } from '../kit/format.ts';
import type { ArchiveControl } from './mail-archive-status.ts';

type Props = { archive: ArchiveControl; accountCount: number; disabled: boolean };

/**
 * Until the first answer `status` is undefined, and the waiting text shows only if there is no
 * failure either. A failure after that appears below the last known status instead of replacing
 * it. The pause button stays usable on a full disk, while the update button is blocked then, as it
 * is during a pause or a running download.
 */
export function MailArchiveSection({ archive, accountCount, disabled }: Props) {
  const { status, failures, pending, runAction } = archive;
  return (
    <Setting name="Локальный архив почты">
      <p className="note">
        Письма и вложения хранятся на этом ПК в зашифрованном виде. Скачанные письма можно читать во время
        паузы.
      </p>
      {!status && failures.length === 0 && (
        <p className="note" role="status">
          Проверяем состояние архива…
        </p>
      )}
      {status?.enabled === false && <p>Архив недоступен на этом ПК.</p>}
      {status?.enabled && (
        <>
          <dl className="facts">
            <dt>Размер архива</dt>
            <dd>{formatByteSize(status.totalBytes)}</dd>
            <dt>Свободно на диске</dt>
            <dd>{formatByteSize(status.freeBytes)}</dd>
          </dl>
          <p className="state" role="status">
            <i className={status.paused || status.diskLow ? 'dot' : 'dot good'} />
            {progressText(status, accountCount)}
          </p>
          {status.diskLow && <InlineError>{diskLowText(status)}</InlineError>}
          <div className="buttons">
            <button
              type="button"
              className="button"
              disabled={disabled || pending !== undefined}
              onClick={() => runAction('pause')}
            >
              {pending === 'pause' ? <LoaderCircle className="spin" /> : status.paused ? <Play /> : <Pause />}
              {pauseLabel(status)}
            </button>
            {accountCount > 0 && (
              <button
                type="button"
                className="button"
                disabled={
                  disabled || pending !== undefined || status.running || status.paused || status.diskLow
                }
                onClick={() => runAction('retry')}
              >
                <RefreshCw />
                {status.accounts.some(({ error }) => error) ? 'Повторить загрузку архива' : 'Обновить архив'}
              </button>
            )}
          </div>
        </>
      )}
      {failures.map((failure) => (
        <InlineError key={failure}>{failure}</InlineError>
      ))}
    </Setting>
  );
}

/** The download progress of one mailbox, as text. */
export function archiveProgress(account: ArchiveAccountStatus | undefined): string {
  // No entry for the mailbox is shown as waiting, which differs from an entry with nothing
  // downloaded yet.
  if (!account) return 'Ожидает загрузки архива';
  const { downloaded, folders, completedFolders, storedBytes } = account;
  // The folder part is left out while `folders` is 0, so "0 из 0" never appears; 2 completed of 5
  // gives "Папки 2 из 5". A null size is unknown, whereas 0 is formatted as a real size.
  return [
    `Письма на этом ПК · ${formatCount(downloaded)}`,
    ...(folders > 0 ? [`Папки ${completedFolders} из ${folders}`] : []),
    storedBytes === null ? 'Размер неизвестен' : formatByteSize(storedBytes),
  ].join(' · ');
}

/**
 * The order decides which state wins. With both `paused` and `diskLow` set, the line names the
 * user's pause, and the full disk is still explained by the separate error below it.
 */
function progressText({ paused, diskLow, running }: MailArchiveStatus, accountCount: number): string {
  if (paused) return 'Загрузка на паузе';
  if (diskLow) return 'Автоматическая пауза';
  if (running) return 'Архив обновляется…';
  return accountCount > 0 ? 'Загрузка включена' : 'Ожидаем подключения аккаунта';
}

/**
 * Freeing space ends only the automatic pause. If the user has paused as well, the text adds that
 * second step.
 */
function diskLowText({ paused, minFreeBytes }: MailArchiveStatus): string {
  const needed = `Мало места на диске. Освободите место, чтобы было доступно не менее ${formatByteSize(minFreeBytes)}.`;
  return `${needed} ${paused ? 'Затем снимите паузу загрузки.' : 'Загрузка возобновится автоматически.'}`;
}

/**
 * On a full disk the click still flips just the user's own pause, hence the different labels:
 * "Оставить на паузе" sets it, so the download won't resume by itself once there is space, and
 * "Снять ручную паузу" removes it.
 */
function pauseLabel({ paused, diskLow }: MailArchiveStatus): string {
  if (paused) return diskLow ? 'Снять ручную паузу' : 'Возобновить загрузку';
  return diskLow ? 'Оставить на паузе' : 'Приостановить загрузку';
}
