import { startDesktop } from '../../../tests/electron-double/start-desktop.ts';
import { testWindowContract } from '../../../tests/shell-contract.ts';

testWindowContract(async () => {
  const desktop = await startDesktop('win32');
  desktop.becomeReady();
  return desktop;
});
