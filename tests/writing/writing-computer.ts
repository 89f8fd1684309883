import { validateAccount } from '../../main/accounts/mail-account.ts';
import { createComposer } from '../../main/compose/drafts/composer.ts';
import type { DraftAttachmentStore } from '../../main/compose/drafts/draft-attachments.ts';
import { createScheduledMail } from '../../main/compose/schedule/scheduled-mail.ts';
import { createDesktopSharedDrafts } from '../../main/compose/shared/desktop-shared-drafts.ts';
import type { Delivery, MailProvider, OutgoingMessage } from '../../main/mail/mail-provider.ts';
import type { ProfileStore } from '../../main/profile/profile-document.ts';
import { createProfileInMemory } from '../profile-in-memory.ts';
import { lost, type Play, refused, unreachable } from '../stand-ins/plays.ts';
import { connectMailbox, mailConnections } from '../sync-service/connections.ts';
import type { SyncService } from '../sync-service/sync-service.ts';

export const EMAIL = 'anna@example.org';
const never = () => new Promise<never>(() => {});
class Killed extends Error {}

/** What becomes of a request to the sync service. */
export const LINE = {
  fine: (answer) => answer(),
  lost,
  unreached: unreachable(),
  failing: refused(502),
} satisfies Record<string, Play>;
export type Line = keyof typeof LINE;

/** What the mail server does with a letter of this computer. */
export type MailServer = (message: OutgoingMessage) => Promise<Delivery>;

/**
 * One computer of a person who writes letters: one mailbox that is connected for all devices, one of its own. The
 * program on it can be killed at each moment at which it waits for its profile, the network or the mail server; then
 * nothing that it had begun goes on, and the next start finds what was written.
 */
export function createWritingComputer(service: SyncService, name: string, mailServer: MailServer) {
  const user = service.findUser(EMAIL) ?? service.addUser({ email: EMAIL, credential: 'x' });
  const [known] = mailConnections(user).values();
  const { id, revision, email } = known ?? connectMailbox(user, { provider: 'custom', email: EMAIL });
  const { token } = service.openSession(user, name);
  const cloudConnection = { id, ownerId: user.id, status: 'connected', revision };
  const profile = createProfileInMemory({
    accounts: [
      validateAccount({ id: 'shared', provider: 'custom', email, cloudConnection }),
      validateAccount({ id: 'own', provider: 'mailru', email: `${name}@mail.ru`, password: 'x' }),
    ],
    sync: {
      email: EMAIL,
      token,
      userId: user.id,
      serverUrl: service.origin,
      vaultKey: Buffer.alloc(32, 7).toString('base64url'),
      credentialVersion: 2,
      managedDataKey: true,
    },
  });
  /** The next requests, one by one, and all that follow. */
  const line = { next: [] as Line[], later: 'fine' as Line };
  let program = start();

  function start() {
    const death = Promise.withResolvers<void>();
    let isDead = false;
    let waitsLeft = Number.POSITIVE_INFINITY;
    const kill = () => {
      isDead = true;
      death.resolve();
    };
    /** Everything outside the program is reached through here. */
    async function outside<Result>(work: () => Promise<Result>): Promise<Result> {
      if (waitsLeft-- <= 0) kill();
      if (isDead) return never();
      try {
        const result = await work();
        if (waitsLeft-- <= 0) kill();
        return isDead ? await never() : result;
      } catch (error) {
        return isDead ? never() : Promise.reject(error);
      }
    }

    const load: ProfileStore['load'] = () => (isDead ? never() : profile.load());
    const mutate: ProfileStore['mutate'] = (change, onFailure) =>
      outside(() =>
        profile.mutate(async (document) => {
          const result = await change(document);
          if (isDead) throw new Killed();
          return result;
        }, onFailure),
      );
    const mail: Pick<MailProvider, 'readAttachments' | 'sendMessage' | 'fileSentCopy'> = {
      readAttachments: async () => [],
      fileSentCopy: async () => {},
      sendMessage: (_, message) => outside(() => mailServer(message)),
    };
    const attachmentStore = {
      referencedIds: () => new Set(),
      remove: async () => {},
    } as unknown as DraftAttachmentStore;
    const composer = createComposer({
      load,
      mutate,
      mail,
      attachmentStore,
      dialogs: { open: async () => [] },
    });
    const schedule = createScheduledMail({
      load,
      mutate,
      send: composer.sendScheduled,
      isSending: composer.isSending,
      senderDisplayName: () => 'Анна',
      describeError: String,
      onTrouble: () => {},
      changed: () => {},
    });
    const drafts = createDesktopSharedDrafts({
      load,
      mutate,
      composer,
      schedule,
      accountsChanged: () => {},
      origin: service.origin,
      fetchImpl(...request) {
        const play: Play = LINE[line.next.shift() ?? line.later];
        return outside(async () => play(() => service.fetch(...request), ''));
      },
    });
    return {
      operations: { ...composer.operations, ...drafts.operations },
      state: async () => drafts.state(await load()),
      tick: schedule.tick,
      death: death.promise,
      kill,
      killAfter(waits: number) {
        waitsLeft = waits;
      },
    };
  }

  return {
    name,
    profile,
    line,
    program: () => program,
    restart() {
      program.kill();
      program = start();
    },
  };
}
export type WritingComputer = ReturnType<typeof createWritingComputer>;
