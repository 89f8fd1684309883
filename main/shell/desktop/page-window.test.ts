/*
 * Runs the shared window contract on the Windows double, made ready before it is returned.
 */
import { testWindowContract } from '../../../tests/desktop/shell-contract.ts';
import { startDesktop } from '../../../tests/electron-double/start-desktop.ts';

testWindowContract(async () => {
  const desktop = await startDesktop('win32');
  desktop.becomeReady();
  return desktop;
});
