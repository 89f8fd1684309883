import type { MailAction, MailActionResult } from '../../../shared/mail/listing.ts';
import type { MessageSummary, MutationSummary } from '../../../shared/mail/message.ts';
import { errorMessage } from '../../kit/process/error-message.ts';
import type { MailService } from '../../workspace/mail-service.ts';

const CHUNK_MAX_ACTIONS = 1000;
/** The bridge refuses larger inputs. Actions with Russian summaries reach this size before the count limit. */
const CHUNK_MAX_BYTES = 1_000_000;
const SUMMARY_RECIPIENTS = 4;

/** The data that lists need to show the moved message before the server confirms. */
export function toMutationSummary(message: MessageSummary): MutationSummary {
  const { subject, from, to, date, preview, read, starred, hasAttachments, emailId, messageId } = message;
  return {
    subject,
    from,
    to: (to ?? []).slice(0, SUMMARY_RECIPIENTS),
    date,
    preview,
    read,
    starred,
    hasAttachments,
    messageId,
    ...(emailId !== undefined && { emailId }),
  };
}

/** Runs the actions in requests of a size that the bridge accepts. Returns one result per action. */
export async function runBatchMessages(
  mail: MailService,
  actions: readonly MailAction[],
): Promise<MailActionResult[]> {
  const results: MailActionResult[] = [];
  for (const chunk of actionChunks(actions)) results.push(...(await runChunk(mail, chunk)));
  return results;
}

async function runChunk(mail: MailService, chunk: MailAction[]): Promise<MailActionResult[]> {
  try {
    const answers = await mail.batchMessages(chunk);
    return chunk.map((_, index) => answers[index] ?? { error: 'Сервер не подтвердил действие.' });
  } catch (failure) {
    const error = errorMessage(failure);
    return chunk.map(() => ({ error }));
  }
}

function actionChunks(actions: readonly MailAction[]): MailAction[][] {
  const encoder = new TextEncoder();
  const chunks: MailAction[][] = [];
  let chunk: MailAction[] = [];
  let bytes = 2;
  for (const action of actions) {
    const size = encoder.encode(JSON.stringify(action)).length + 1;
    if (chunk.length === CHUNK_MAX_ACTIONS || (chunk.length > 0 && bytes + size > CHUNK_MAX_BYTES)) {
      chunks.push(chunk);
      chunk = [];
      bytes = 2;
    }
    chunk.push(action);
    bytes += size;
  }
  if (chunk.length > 0) chunks.push(chunk);
  return chunks;
}
