import type { DesktopShell, DesktopWindow, PageTransport } from '../../main/shell/desktop-shell.ts';
import { createLinuxShell } from '../../main/shell/linux/linux-shell.ts';
import { runProgram } from '../../main/start-up.ts';

/**
 * Runs the program and prints the time of day at which the first message row was painted. The page reports it itself,
 * because an attached debugger would slow down the start.
 */
const shell = createLinuxShell();

const openWindow: DesktopShell['openWindow'] = async (options) => {
  const window = await shell.openWindow(options);
  const load: DesktopWindow['load'] = (target, { script, values, onCall }) =>
    window.load(target, {
      script: `(transport, ...values) => { (${script})(transport, ...values); (${reportFirstRow})(transport); }`,
      values,
      async onCall(call) {
        if (call.name !== 'firstRowPainted') return onCall(call);
        console.log(call.input);
      },
    });
  return { ...window, load };
};

/** Runs in the page, so it may not use anything from this file. */
function reportFirstRow(transport: PageTransport) {
  const changes = new MutationObserver(() => {
    if (!document.querySelector('.message-row')) return;
    changes.disconnect();
    requestAnimationFrame(() => {
      const painted = new MessageChannel();
      painted.port1.onmessage = () => transport.call('firstRowPainted', String(Date.now()));
      painted.port2.postMessage(undefined);
    });
  });
  changes.observe(document, { childList: true, subtree: true });
}

process.exit(await runProgram({ shell: { ...shell, openWindow }, env: process.env }));
