// Does what `npm start` does, for a click in the desktop's menu. Nobody reads a terminal there, so windows tell what takes
// long or has failed. This is plain JavaScript, because every start would wait for Node's TypeScript translator.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { delimiter, dirname } from 'node:path';

const { env, execPath } = process;
const preparation = spawn(execPath, ['tools/prepare.mjs', 'start'], {
  stdio: ['ignore', 'pipe', 'inherit'],
  // npm runs in the first Node that it finds here, and an older one would leave out packages.
  env: { ...env, PATH: dirname(execPath) + delimiter + env.PATH },
});
const ended = once(preparation, 'exit');
let progress;
// The preparation is silent if there is nothing to install.
preparation.stdout.once('data', () => {
  progress = show('Программа обновляется и через несколько минут откроется сама.', ended);
});
preparation.stdout.pipe(process.stdout);

const [code] = await ended;
await progress;
if (code === 0) {
  process.execve(execPath, [execPath, '--import', './tools/compiled-code.mjs', 'tools/start.ts'], env);
}
const advice = `Откройте терминал в папке ${process.cwd()} и введите: npm start`;
await show(`Не удалось установить то, чего не хватает программе. ${advice}`, new Promise(() => {}));
process.exitCode = 1;

async function show(text, dismissed) {
  const { showErrorWindow } = await import('../main/shell/linux/error-window.ts');
  await showErrorWindow({ title: 'Velmora Mail', text, env, dismissed });
}
