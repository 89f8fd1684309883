/*
 * Checks that the sealed text reaches PowerShell as input and that its output comes back as the
 * secret. The replacement script puts 'opened' before whatever it receives.
 */
import { expect, test } from 'vitest';
import { installPowerShellStandIn } from '../../../tests/desktop/windows-powershell.ts';
import { decryptYandexClientSecret } from './windows-secret.ts';

// On Windows a shell script can't replace PowerShell.
test.skipIf(process.platform === 'win32')(
  'an encrypted secret is opened only with the PowerShell in the Windows directory',
  async () => {
    await using windows = await installPowerShellStandIn('printf "opened %s" "$(cat)"');
    expect(await decryptYandexClientSecret('AQAA', windows.systemRoot)).toBe('opened AQAA');
    // A relative root is turned down before any process starts.
    expect(await decryptYandexClientSecret('AQAA', 'windows')).toBeUndefined();
  },
);
