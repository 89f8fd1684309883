// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the packager puts the version and the architecture in.
import type { Configuration } from 'electron-builder';
import { INSTALLED_APP_ID, PORTABLE_NAME } from '../../main/kit/app-id.ts';

/** What the packager makes for Windows and macOS, and what it takes for it. */
export const installers: Configuration = {
  appId: INSTALLED_APP_ID,
  productName: 'Velmora Mail',
  directories: { buildResources: 'build-assets', output: 'dist/installers' },
  files: [
    'dist/{main,page}/**',
    'build-assets/{icon.ico,icon.png,build.json,mail-oauth.json,update-feed.json}',
  ],
  // Beside the licences of Electron, where everybody can read them.
  extraFiles: [{ from: 'dist/main/licenses.txt', to: 'LICENSES.packages.txt' }],
  // The compiled program holds every package that it uses: none is looked for.
  beforeBuild: async () => false,
  // Date fields, the spell checker's menu and the like speak the user's language.
  electronLanguages: ['ru', 'en-US'],
  // Nobody can use the signed program to run other code, or change what it consists of.
  electronFuses: {
    runAsNode: false,
    enableNodeOptionsEnvironmentVariable: false,
    enableNodeCliInspectArguments: false,
    enableEmbeddedAsarIntegrityValidation: true,
    onlyLoadAppFromAsar: true,
    grantFileProtocolExtraPrivileges: false,
    resetAdHocDarwinSignature: true,
  },
  // The program has a feed of its own, which tells it of new versions.
  publish: null,
  win: { target: { target: 'nsis', arch: 'x64' } },
  // Self-update knows the installer by this name. It installs for one user and asks nothing.
  nsis: {
    artifactName: 'Velmora-Mail-${version}-setup-${arch}.${ext}',
    include: 'build-assets/installer.nsh',
    differentialPackage: false,
    packElevateHelper: false,
  },
  portable: { artifactName: 'Velmora-Mail-${version}-portable-${arch}.${ext}' },
  mac: {
    // Without a certificate nothing names the maker of the program's own libraries, and macOS would refuse to load them.
    hardenedRuntime: process.env.CSC_LINK !== undefined,
    entitlements: 'build-assets/entitlements.mac.plist',
    entitlementsInherit: 'build-assets/entitlements.mac.plist',
    target: [{ target: 'dmg', arch: ['arm64', 'x64'] }],
    icon: 'build-assets/icon.icns',
    category: 'public.app-category.productivity',
    artifactName: 'Velmora-Mail-${version}-${arch}.${ext}',
  },
};

/** Packed once more, under a name of its own. Only programs whose file has the same name notice each other. */
export const portable: Configuration = {
  ...installers,
  productName: PORTABLE_NAME,
  executableName: 'Velmora Mail',
  win: { target: { target: 'portable', arch: 'x64' } },
};
