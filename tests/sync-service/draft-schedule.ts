/*
 * Lists, creates, moves and cancels the scheduled sending of drafts. Each change keeps two records
 * in step: the draft, which is `scheduled` while it waits, and its job, which is `pending`. The
 * job also carries the unencrypted letter, which is left out of the answers. Nothing is sent here;
 * `sendDue` in the delivery code picks up the pending jobs once their time has come.
 */
import { isIsoTime, isObject, isRevision, isUuid, Refusal, readForm } from '../stand-ins/forms.ts';
import type { Call, Chapter } from './chapter.ts';
import { mailConnections } from './connections.ts';
import { readMessage } from './draft-delivery.ts';
import { checkMethodEpoch, type DraftSettings, draftIn, type Job, sharedDrafts } from './draft-records.ts';
import { onePage } from './paging.ts';

const LONGEST_AHEAD_MS = 366 * 24 * 60 * 60 * 1000;
/**
 * What a client must name to move or cancel a job. `waiting` compares all three values with the
 * stored records.
 */
const CHANGE = { baseRevision: isRevision, operationId: isUuid, scheduleRevision: isRevision };

/** Letters that the service sends at a later time. */
export function draftScheduleRoutes(
  now: () => number,
  settings: DraftSettings,
): NonNullable<Chapter['signedIn']> {
  function requireLater(sendAt: string) {
    // The present moment itself is refused, while exactly 366 days ahead is allowed.
    const ahead = Date.parse(sendAt) - now();
    // An ordinary refusal, because correct clients can cause it too: their clock may be wrong, or the request may
    // have taken long.
    if (ahead <= 0 || ahead > LONGEST_AHEAD_MS) throw new Refusal(400, 'draft_invalid_request');
  }

  function list({ user, query }: Call) {
    // Read on each request, because tests may change the settings while the service runs. The list
    // holds jobs in every state, cancelled ones included.
    const { schedulingEnabled: enabled, managedImapScheduling, pageSize } = settings;
    const { items, nextCursor } = onePage(sharedDrafts(user).jobs, query, pageSize);
    return { schedules: items.map(publicJob), enabled, managedImapScheduling, nextCursor };
  }

  /** Returns the scheduled letter that the client names, with its draft. */
  function waiting({ user, params }: Call, form: { [Name in keyof typeof CHANGE]: unknown }) {
    const draft = draftIn('scheduled', user, params.id, Number(form.baseRevision));
    const job = sharedDrafts(user).jobs.find(
      ({ draftId, operationId }) => draftId === draft.id && operationId === form.operationId,
    );
    // If two devices both know schedule revision 1 and one moves the letter, the job has revision
    // 2 and the other device gets a 409. A job that wasn't found fails the first comparison.
    if (job?.state !== 'pending' || job.scheduleRevision !== form.scheduleRevision) {
      throw new Refusal(409, 'draft_conflict', { draft });
    }
    return { draft, job };
  }

  return {
    'GET /v1/shared-drafts/schedule': list,

    'POST /v1/shared-drafts/{id}/schedule'({ user, params, body }) {
      const form = readForm(
        body,
        { baseRevision: isRevision, operationId: isUuid, sendAt: isIsoTime, message: isObject },
        { methodEpoch: isRevision },
      );
      const message = readMessage(form.message);
      const { drafts, jobs } = sharedDrafts(user);
      const known = jobs.find(({ operationId }) => operationId === form.operationId);
      // A repeated request gets the stored job back, whatever time it names now. This has to
      // precede `draftIn`, which would refuse the draft because it is already `scheduled`.
      if (known && known.draftId === params.id) {
        return { draft: drafts.get(known.draftId), schedule: publicJob(known) };
      }
      const draft = draftIn('draft', user, params.id, form.baseRevision);
      // The operation id belongs to another draft. The check waits until `draftIn` has returned
      // the draft that goes into the refusal.
      if (known) throw new Refusal(409, 'draft_conflict', { draft });
      const isManagedImap = mailConnections(user).get(draft.connectionId)?.provider === 'custom';
      if (!settings.schedulingEnabled || (isManagedImap && !settings.managedImapScheduling)) {
        throw new Refusal(503, 'draft_scheduling_disabled');
      }
      checkMethodEpoch(user, draft, form.methodEpoch);
      requireLater(form.sendAt);
      const { id: draftId, connectionId, revision } = draft;
      const { operationId, sendAt } = form;
      // The job takes the draft's revision as it is. Scheduling doesn't raise it, so a later
      // change names the same `baseRevision`.
      const job = { draftId, connectionId, operationId, revision, scheduleRevision: 1, sendAt, message };
      jobs.push({ ...job, state: 'pending' });
      draft.state = 'scheduled';
      return { draft, schedule: publicJob({ ...job, state: 'pending' }) };
    },

    'PATCH /v1/shared-drafts/{id}/schedule'(call) {
      const form = readForm(call.body, { ...CHANGE, sendAt: isIsoTime });
      const { draft, job } = waiting(call, form);
      requireLater(form.sendAt);
      // Only the job gets a new revision; the draft's stays.
      Object.assign(job, { sendAt: form.sendAt, scheduleRevision: job.scheduleRevision + 1 });
      return { draft, schedule: publicJob(job) };
    },

    'DELETE /v1/shared-drafts/{id}/schedule'(call) {
      const { draft, job } = waiting(call, readForm(call.body, CHANGE));
      // The job stays in the list, so its operation id remains taken. Scheduling the draft again
      // needs a new id, as the old one would just return this cancelled job.
      job.state = 'cancelled';
      draft.state = 'draft';
      return { draft, schedule: publicJob(job) };
    },
  };
}

/** Returns the job without the letter itself. */
function publicJob({ message: _, ...job }: Job & { message: unknown }): Job {
  return job;
}
