import { join } from 'node:path';
import { app, dialog } from 'electron';
import { mailError } from './kit/mail-error.ts';
import { PROGRAM_ROOT } from './kit/program-root.ts';
import { createElectronShell } from './shell/desktop/electron-shell.ts';
import { runProgram } from './start-up.ts';

// What fails in the background must not end the program over a letter that is being written, nor ask about it.
for (const event of ['unhandledRejection', 'uncaughtException']) {
  process.on(event, (reason) => console.error(reason instanceof Error ? reason.stack : reason));
}
const shell = createElectronShell({ preload: join(PROGRAM_ROOT, 'dist/main/preload.cjs') });
const ended = runProgram({ shell, env: process.env }).then(
  (code) => app.exit(code),
  (error) => {
    // Only a package that was built wrongly fails before the program can say so itself.
    dialog.showErrorBox(app.name, mailError(error));
    app.exit(1);
  },
);
// The system waits for this file, so waiting for more here would wait for ever.
await Promise.race([shell.profileChosen, ended]);
