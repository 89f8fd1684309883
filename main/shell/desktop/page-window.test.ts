import { vi } from 'vitest';
import { startDesktop } from '../../../tests/electron-double/start-desktop.ts';
import { testWindowContract } from '../../../tests/shell-contract.ts';

vi.mock('electron', () => import('../../../tests/electron-double/electron.ts'));

testWindowContract(async () => {
  const desktop = await startDesktop('win32');
  desktop.becomeReady();
  return desktop;
});
