import { app, dialog } from 'electron';
import { portableProgram } from './portable-program.ts';

let isOffered = false;

/** After the system has refused access to its key, the program can't ask again until it is restarted. */
export async function offerNewStart({ message: detail }: Error): Promise<void> {
  if (isOffered) return;
  isOffered = true;
  const { response } = await dialog.showMessageBox({
    type: 'warning',
    message: app.name,
    detail,
    buttons: ['Запустить заново', 'Не сейчас'],
    defaultId: 0,
    cancelId: 1,
  });
  if (response !== 0) return;
  const portable = portableProgram();
  app.relaunch(portable ? { execPath: portable } : {});
  app.quit();
}
