// Prepares the machine after a click in the desktop's menu. Nobody reads a terminal there, so windows tell what takes long or
// has failed. Like prepare.mjs, this is for any Node from version 12 on.
import { spawn } from 'node:child_process';

const preparation = spawn(process.execPath, ['tools/prepare.mjs', 'start'], {
  stdio: ['ignore', 'pipe', 'inherit'],
});
const ended = new Promise((resolve) => preparation.on('exit', resolve));
let progress;
// The preparation is silent if there is nothing to install.
preparation.stdout.once('data', () => {
  progress = show('Программа обновляется и через несколько минут откроется сама.', ended);
});
preparation.stdout.pipe(process.stdout);
ended.then(async (code) => {
  await progress;
  if (code === 0) return;
  process.exitCode = 1;
  const advice = `Откройте терминал в папке ${process.cwd()} и введите: npm start`;
  await show(`Не удалось установить то, чего не хватает программе. ${advice}`, new Promise(() => {}));
});

async function show(text, dismissed) {
  try {
    const { showErrorWindow } = await import('../main/shell/linux/error-window.ts');
    await showErrorWindow({ title: 'Velmora Mail', text, env: process.env, dismissed });
  } catch {
    // Only the program's own Node, which may be missing, can load this window.
  }
}
