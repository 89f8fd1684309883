import type { Served } from '../../shared/bridge/operation.ts';
import { withoutAbsent } from '../../shared/records.ts';
import type { UpdateOffer, updateOperations } from '../../shared/update/operations.ts';
import { UserError } from '../../shared/user-error.ts';
import { compareVersions } from '../../shared/version.ts';
import type { DesktopShell } from '../shell/desktop-shell.ts';
import { type AuthenticodeProof, verifyAuthenticode } from './authenticode.ts';
import {
  checkInstaller,
  createInstallerDirectory,
  startInstaller,
  writeInstaller,
} from './installer-file.ts';
import {
  feedConfiguration,
  readFeedConfiguration,
  type UpdateFeedConfiguration,
  type UpdateManifest,
} from './update-feed.ts';
import { createUpdateServer } from './update-server.ts';

/** The product name that an installer must have. The same certificate may sign other programs. */
const UPDATE_PRODUCT_NAME = 'Velmora Mail';

/** Two descriptions with equal members mean the same installer. */
const IDENTITY = ['version', 'installer', 'sha256', 'size'] as const;

type Dependencies = {
  app: Pick<DesktopShell, 'platform' | 'isPackaged'> & {
    version: string;
    temporaryDirectory: string;
    quit(): Promise<void>;
  };
  environment: NodeJS.ProcessEnv;
  /** The update settings of this build. */
  configuration?: unknown;
  /** An older file with the same settings. Builds without updates have neither. */
  feedFile: string;
  /** Set in test builds, which are never updated. */
  disabled: boolean;
  fetchImpl: typeof fetch;
  signature?: (file: string) => Promise<AuthenticodeProof>;
  launch?: (file: string) => Promise<void>;
};

/** Finds newer versions and starts the installer of the version that the user confirms. */
export function createWindowsUpdater(dependencies: Dependencies): Served<typeof updateOperations> {
  const { app, environment, signature = verifyAuthenticode, launch = startInstaller } = dependencies;
  const server = createUpdateServer(dependencies.fetchImpl);
  // The portable program sets this variable. No installer replaces it.
  const isInstalled = app.isPackaged && !environment.PORTABLE_EXECUTABLE_FILE;
  const isPossible = app.platform === 'windows' && isInstalled && !dependencies.disabled;
  const channel: Promise<Channel> = isPossible ? openChannel(dependencies) : Promise.resolve({});
  let offer: UpdateManifest | undefined;
  let check: Promise<UpdateOffer | null> | undefined;
  let installer: 'none' | 'loading' | 'started' = 'none';

  async function findOffer(feed: UpdateFeedConfiguration): Promise<UpdateOffer | null> {
    offer = undefined;
    const latest = await server.readManifest(feed.manifest);
    if (compareVersions(latest.version, app.version) <= 0) return null;
    offer = latest;
    return { version: latest.version, notes: latest.notes };
  }

  async function install(feed: UpdateFeedConfiguration, confirmed: UpdateManifest): Promise<void> {
    const latest = await server.readManifest(feed.manifest);
    if (IDENTITY.some((member) => latest[member] !== confirmed[member])) {
      offer = undefined;
      throw new UserError('Предложение обновления изменилось. Проверьте обновления снова.');
    }
    const directory = await createInstallerDirectory(app.temporaryDirectory);
    const file = directory.file(confirmed.version);
    try {
      await server.download(confirmed, (content) => writeInstaller(file, content, confirmed));
      checkProof(await signature(file), feed, confirmed.version);
      // Checking the signature takes time, so the file is compared again before it starts.
      await checkInstaller(file, confirmed);
      await launch(file);
    } catch (error) {
      await directory.remove();
      throw error;
    }
  }

  return {
    async getUpdateStatus() {
      const { feed, error } = await channel;
      return { version: app.version, enabled: feed !== undefined, ...withoutAbsent({ error }) };
    },

    async checkForUpdate() {
      const { feed } = await channel;
      if (!feed) throw new UserError('Канал обновлений для этой сборки не настроен.');
      if (installer === 'started') throw alreadyStarted();
      if (installer === 'loading') throw new UserError('Установщик уже загружается.');
      check ??= findOffer(feed).finally(() => {
        check = undefined;
      });
      return check;
    },

    async installUpdate(version) {
      const { feed } = await channel;
      if (installer === 'started') throw alreadyStarted();
      if (!feed || !offer || offer.version !== version || installer === 'loading') {
        throw new UserError('Сначала проверьте наличие обновления.');
      }
      installer = 'loading';
      try {
        await install(feed, offer);
        installer = 'started';
      } finally {
        if (installer === 'loading') installer = 'none';
      }
      offer = undefined;
      // Quits only after the page has received its answer.
      setImmediate(() => void app.quit());
    },
  };
}

type Channel = { feed?: UpdateFeedConfiguration | undefined; error?: string };

/** A broken configuration is reported in the update settings instead of preventing the start. */
async function openChannel({ configuration, feedFile }: Dependencies): Promise<Channel> {
  try {
    if (configuration !== undefined) return { feed: feedConfiguration(configuration) };
    return { feed: await readFeedConfiguration(feedFile) };
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) };
  }
}

function checkProof(proof: AuthenticodeProof, { certificates }: UpdateFeedConfiguration, version: string) {
  const isExpected =
    certificates.includes(proof.certificate.toLowerCase()) &&
    [version, `${version}.0`].includes(proof.version);
  if (!isExpected) {
    throw new UserError('Сертификат или версия подписанного установщика не совпадают с ожидаемыми.');
  }
  if (proof.productName !== UPDATE_PRODUCT_NAME) {
    throw new UserError('Подписанный файл не предназначен для Velmora Mail.');
  }
}

function alreadyStarted() {
  return new UserError('Установщик уже запущен.');
}
