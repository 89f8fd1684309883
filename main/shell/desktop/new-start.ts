import { app, dialog } from 'electron';
import { systemKeyRefused } from '../desktop-failures.ts';

let isOffered = false;

/** What the system has refused once, the running program can't ask for again. */
export async function offerNewStart(): Promise<void> {
  if (isOffered) return;
  isOffered = true;
  const { response } = await dialog.showMessageBox({
    type: 'warning',
    message: app.name,
    detail: systemKeyRefused().message,
    buttons: ['Запустить заново', 'Не сейчас'],
    defaultId: 0,
    cancelId: 1,
  });
  if (response !== 0) return;
  // The portable program runs from a folder that goes with it.
  const portable = process.env.PORTABLE_EXECUTABLE_FILE;
  app.relaunch(portable ? { execPath: portable } : {});
  app.quit();
}
