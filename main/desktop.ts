import { join } from 'node:path';
import { app, dialog } from 'electron';
import { mailError } from './kit/mail-error.ts';
import { PROGRAM_ROOT } from './kit/program-root.ts';
import { createElectronShell } from './shell/desktop/electron-shell.ts';
import { runProgram } from './start-up.ts';

// A background failure must neither end the program, where a letter may be half written, nor open a dialog.
for (const event of ['unhandledRejection', 'uncaughtException']) {
  process.on(event, (reason) => console.error(reason instanceof Error ? reason.stack : reason));
}
const shell = createElectronShell({ preload: join(PROGRAM_ROOT, 'dist/main/preload.cjs') });
const ended = runProgram({ shell, env: process.env }).then(
  (code) => app.exit(code),
  (error) => {
    // Reached only if the package was built incorrectly.
    dialog.showErrorBox(app.name, mailError(error));
    app.exit(1);
  },
);
// Electron emits "ready" only after this module has loaded, so nothing here may wait for it.
await Promise.race([shell.profileChosen, ended]);
