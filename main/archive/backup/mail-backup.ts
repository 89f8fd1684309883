import { randomUUID } from 'node:crypto';
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { assertPassphrase } from '../../../shared/passphrase.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { FileDialogs } from '../../shell/desktop-shell.ts';
import { backupFailure } from './mail-backup-disk.ts';
import { type BackupSources, exportBackup } from './mail-backup-export.ts';
import { restoreBackup } from './mail-backup-restore.ts';
import { groupSelection } from './mail-backup-selection.ts';
import type { UnfinishedBackup } from './unfinished-backup.ts';

const FILTERS = [{ name: 'Резервная копия писем Velmora', extensions: ['velmora-mail'] }];

type Dependencies = BackupSources & { dialogs: FileDialogs; unfinished: UnfinishedBackup };

/** Exports selected messages into one encrypted file and restores them from it. */
export function createMailBackup({ dialogs, unfinished, ...sources }: Dependencies) {
  let isRunning = false;

  async function alone<Result>(work: () => Promise<Result>): Promise<Result> {
    if (isRunning) throw new UserError('Дождитесь окончания работы с резервной копией писем.');
    isRunning = true;
    try {
      return await work();
    } catch (error) {
      throw backupFailure(error);
    } finally {
      await unfinished.remove().catch(() => {});
      isRunning = false;
    }
  }

  return {
    async exportMailBackup({ messages, passphrase }) {
      const groups = groupSelection(messages);
      assertPassphrase(passphrase);
      return alone(async () => {
        const path = await dialogs.save({
          title: 'Сохранить резервную копию писем',
          defaultName: 'Velmora Mail.velmora-mail',
          filters: FILTERS,
        });
        return path ? exportBackup(sources, groups, path, passphrase, unfinished.note) : null;
      });
    },

    async restoreMailBackup({ passphrase }) {
      assertPassphrase(passphrase);
      return alone(async () => {
        const [path] = await dialogs.open({ title: 'Открыть резервную копию писем', filters: FILTERS });
        if (!path) return null;
        const chooseFolder = async () => {
          const title = 'Выбрать папку для восстановленных писем';
          return (await dialogs.open({ title, directory: true }))[0];
        };
        const newName = () => `Velmora Mail ${randomUUID().slice(0, 12)}`;
        return (await restoreBackup(path, passphrase, chooseFolder, newName, unfinished.note)) ?? null;
      });
    },
  } satisfies Partial<OperationTable>;
}
