import { isDeepStrictEqual } from 'node:util';
import type { PasswordAccount } from '../../shared/accounts/account.ts';
import { isRecord } from '../../shared/records.ts';
import { errorCode } from '../../shared/user-error.ts';
import { isRevision, isText, isUuid, MalformedRequest, Refusal, readForm } from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import { knownConnection, type MailConnection, mailLogins } from './connections.ts';
import { requireUnusedByRules, takeRulesAlong } from './mail-rules.ts';
import type { MailSettings } from './mail-settings.ts';
import { perUser, type User } from './users.ts';

type Job = { id: string; operation: string; args: unknown[]; accountId: string; methodEpoch?: number };
type Receipt = { id: string; status: 'pending' | 'applied' | 'failed'; result?: unknown; error?: string };

const FOLDER_CHANGES = [
  'createMailFolder',
  'renameMailFolder',
  'moveMailFolder',
  'deleteMailFolder',
] as const;
const CHANGES = ['updateFlags', 'batchMessages', ...FOLDER_CHANGES] as const;
const GMAIL_CHANGES = ['gmailModify', 'gmailTrash', ...FOLDER_CHANGES] as const;
/** Errors of a mail server for which trying again is useless. */
const FINAL = new Set([
  'VALIDATION',
  'NOT_FOUND',
  'STALE_MAILBOX',
  'FOLDER_MISSING',
  'FLAG_FAILED',
  'MOVE_FAILED',
  'MOVE_UNSUPPORTED',
  'FOLDER_CONFLICT',
  'FOLDER_NOT_EMPTY',
  'GMAIL_API_INVALID',
  'mail_folder_used_by_rule',
]);

/** The requested changes and their results, by connection and job. */
const mailMutations = perUser(() => new Map<string, { job: Job; receipt: Promise<Receipt> }>());

/** Changes queued by a client. The job's id prevents carrying one out twice. */
export function mailMutationsChapter(settings: MailSettings): Chapter {
  async function change(
    user: User,
    connection: MailConnection,
    login: PasswordAccount | undefined,
    job: Job,
  ) {
    const { operation, args } = job;
    const [input] = args;
    const known = connection.provider === 'gmail' ? GMAIL_CHANGES : CHANGES;
    if (!known.some((name) => name === operation) || args.length !== 1 || !isRecord(input)) {
      throw new MalformedRequest(`no change ${operation}`);
    }
    if (operation === 'deleteMailFolder') requireUnusedByRules(user, connection.id, input);
    if (connection.provider === 'gmail') return settings.changeGmail(connection.email, operation, input);
    if (!login) throw new Refusal(503, 'unavailable');
    const perform = settings.mail[operation as (typeof CHANGES)[number]] as (
      account: PasswordAccount,
      input: unknown,
    ) => Promise<unknown>;
    return perform({ ...login, id: job.accountId }, input);
  }

  async function carryOut(user: User, connection: MailConnection, job: Job): Promise<Receipt> {
    const { id } = job;
    try {
      const result = await change(user, connection, mailLogins(user).get(connection.id), job);
      takeRulesAlong(user, connection.id, result);
      return { id, status: 'applied', result };
    } catch (error) {
      const code = errorCode(error) ?? '';
      if (!FINAL.has(code)) throw error instanceof Refusal ? error : new Refusal(503, 'unavailable');
      return { id, status: 'failed', error: code };
    }
  }

  return {
    signedIn: {
      async 'POST /v1/mail-connections/{id}/mutations'({ user, params, body }) {
        const job: Job = readForm(
          body,
          { id: isUuid, operation: isText, args: Array.isArray, accountId: isText },
          { methodEpoch: isRevision },
        );
        const connection = knownConnection(user, params.id, job.methodEpoch);
        const jobs = mailMutations(user);
        const key = `${connection.id} ${job.id}`;
        const known = jobs.get(key);
        if (known && !isDeepStrictEqual(known.job, job)) throw new Refusal(409, 'mail_mutation_conflict');
        if (known) return known.receipt;
        if (connection.status !== 'connected') throw new Refusal(409, 'mail_reconnect_required');
        const receipt = carryOut(user, connection, job);
        jobs.set(key, { job, receipt });
        // After a temporary error, the client may try again.
        receipt.catch(() => jobs.delete(key));
        if (jobs.size % settings.changesInTime === 0) {
          return { id: job.id, status: 'pending', retryAfterMs: 2_000 };
        }
        return receipt;
      },

      'GET /v1/mail-connections/{id}/mutations/{jobId}'({ user, params }) {
        const known = mailMutations(user).get(`${params.id} ${params.jobId}`);
        if (!known) throw new Refusal(404, 'mail_mutation_not_found');
        return known.receipt;
      },
    },
  };
}
