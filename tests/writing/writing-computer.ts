import { validateAccount } from '../../main/accounts/mail-account.ts';
import { createLetterServices } from '../../main/compose/letter-services.ts';
import type { Delivery, MailProvider, OutgoingMessage } from '../../main/mail/mail-provider.ts';
import type { ProfileDocument } from '../../main/profile/profile-document.ts';
import { UserError } from '../../shared/user-error.ts';
import { createProfileInMemory } from '../profile-in-memory.ts';
import { lost, type Play, refused, unreachable } from '../stand-ins/plays.ts';
import { connectMailbox, mailConnections } from '../sync-service/connections.ts';
import type { SyncService } from '../sync-service/sync-service.ts';
import { startKillable } from './killable.ts';

export const EMAIL = 'anna@example.org';

/** What becomes of a request to the sync service. */
const LINE = {
  fine: (answer) => answer(),
  lost,
  unreached: unreachable(),
  failing: refused(502),
} satisfies Record<string, Play>;
export type Line = keyof typeof LINE;

type Computer = {
  name?: string;
  /** What the mail server does with a letter of this computer. */
  mailServer: (message: OutgoingMessage) => Promise<Delivery>;
  accountsChanged?: () => void;
  profile?: Partial<ProfileDocument>;
};

/**
 * One computer of a person who writes letters: one mailbox that is connected for all devices, one of its own. The
 * program on it can be killed at each moment at which it waits for its profile, its files, the network or the mail
 * server; then nothing that it had begun goes on, and the next start finds what was written.
 */
export function createWritingComputer(service: SyncService, computer: Computer) {
  const { name = 'computer', mailServer, accountsChanged = () => {} } = computer;
  const user = service.findUser(EMAIL) ?? service.addUser({ email: EMAIL, credential: 'x' });
  const [known] = mailConnections(user).values();
  const { id, revision, email } = known ?? connectMailbox(user, { provider: 'custom', email: EMAIL });
  const { token } = service.openSession(user, name);
  const cloudConnection = { id, ownerId: user.id, status: 'connected', revision };
  const profile = createProfileInMemory({
    accounts: [
      validateAccount({ id: 'anna', provider: 'custom', email, cloudConnection }),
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
    ...computer.profile,
  });
  /** The next requests, one by one, and all that follow. */
  const line = { next: [] as Line[], later: 'fine' as Line };
  /** The contents of the draft attachments that are on the disk. */
  const files = new Map<string, Buffer>();
  /** The paths that the person chooses in the next file dialogs. */
  let chosen: string[] = [];
  let program = start();

  function start() {
    const { outside, attachmentStore, load, mutate, life } = startKillable(profile, files);
    const mail: Pick<MailProvider, 'readAttachments' | 'sendMessage' | 'fileSentCopy'> = {
      readAttachments: async () => [
        { filename: 'план.txt', contentType: 'text/plain', size: 4, contentBase64: btoa('plan') },
      ],
      fileSentCopy: async () => {},
      sendMessage: (_, message) => outside(() => mailServer(message)),
    };
    const { composer, schedule, sharedDrafts } = createLetterServices({
      load,
      mutate,
      mail,
      attachmentStore,
      accountsChanged,
      connectionTrouble: async () =>
        mailConnections(user).get(id)?.status === 'connected' ? undefined : new UserError('Ящик отключён.'),
      dialogs: { open: async () => chosen },
      onTrouble: () => {},
      syncOrigin: service.origin,
      fetchImpl(...request) {
        const play: Play = LINE[line.next.shift() ?? line.later];
        return outside(async () => play(() => service.fetch(...request), ''));
      },
    });
    return {
      operations: { ...composer.operations, ...sharedDrafts.operations },
      state: async () => sharedDrafts.state(await load()),
      keepLetters: sharedDrafts.keepLetters,
      tick: schedule.tick,
      ...life,
    };
  }

  return {
    name,
    profile,
    line,
    files,
    choose(...paths: string[]) {
      chosen = paths;
    },
    program: () => program,
    restart() {
      program.kill();
      program = start();
    },
  };
}
export type WritingComputer = ReturnType<typeof createWritingComputer>;
