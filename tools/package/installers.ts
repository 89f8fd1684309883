// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the packager puts the version and the architecture in.
import type { Configuration } from 'electron-builder';
import { INSTALLED_APP_ID, PORTABLE_NAME } from '../../main/kit/system/app-id.ts';

/** The packager's settings for Windows and macOS. */
export const installers: Configuration = {
  appId: INSTALLED_APP_ID,
  productName: 'Velmora Mail',
  directories: { buildResources: 'build-assets', output: 'dist/installers' },
  files: [
    'dist/{main,page}/**',
    'build-assets/{icon.ico,icon.png,build.json,mail-oauth.json,update-feed.json}',
  ],
  // Outside the folder of resources, a signature for macOS would take the file for code.
  extraResources: [{ from: 'dist/main/licenses.txt', to: 'LICENSES.packages.txt' }],
  // The compiled program contains all packages that it uses, so the packager needn't collect any.
  beforeBuild: async () => false,
  // These languages are for date fields, the spell checker's menu and other parts of the browser.
  electronLanguages: ['ru', 'en-US'],
  // Prevents others from running their code with the signed program or from changing its files.
  electronFuses: {
    runAsNode: false,
    enableNodeOptionsEnvironmentVariable: false,
    enableNodeCliInspectArguments: false,
    enableEmbeddedAsarIntegrityValidation: true,
    onlyLoadAppFromAsar: true,
    grantFileProtocolExtraPrivileges: false,
    resetAdHocDarwinSignature: true,
  },
  // The program finds new versions through its own feed.
  publish: null,
  win: { target: { target: 'nsis', arch: 'x64' } },
  // Self-update finds the installer by this name. The installer works for one user and asks nothing.
  nsis: {
    artifactName: 'Velmora-Mail-${version}-setup-${arch}.${ext}',
    include: 'build-assets/installer.nsh',
    differentialPackage: false,
    packElevateHelper: false,
  },
  portable: { artifactName: 'Velmora-Mail-${version}-portable-${arch}.${ext}' },
  mac: {
    // Without a certificate the program's libraries are unsigned, and a hardened runtime would refuse to load them.
    hardenedRuntime: process.env.CSC_LINK !== undefined,
    entitlements: 'build-assets/entitlements.mac.plist',
    entitlementsInherit: 'build-assets/entitlements.mac.plist',
    target: [{ target: 'dmg', arch: ['arm64', 'x64'] }],
    icon: 'build-assets/icon.icns',
    category: 'public.app-category.productivity',
    extendInfo: {
      // Has macOS check saved attachments before they are opened.
      LSFileQuarantineEnabled: true,
      // Mail, reminders and scheduled letters must not wait while the window is closed.
      NSAppSleepDisabled: true,
    },
    artifactName: 'Velmora-Mail-${version}-${arch}.${ext}',
  },
};

/** Packed separately under its own name, because programs with the same file name detect each other. */
export const portable: Configuration = {
  ...installers,
  productName: PORTABLE_NAME,
  executableName: 'Velmora Mail',
  win: { target: { target: 'portable', arch: 'x64' } },
};
