import { isRevision, Refusal, readForm } from '../stand-ins/forms.ts';

/** Encrypted data of which only the latest revision is kept. Before the first write it is revision 0 with null. */
type RevisionedRecord<Payload> = { revision: number; payload: Payload | null };

export const emptyRecord = <Payload>(): RevisionedRecord<Payload> => ({ revision: 0, payload: null });

/** Replaces the record if the client knows its present revision. */
export function storeRevision<Payload>(
  record: RevisionedRecord<Payload>,
  body: unknown,
  isPayload: (value: unknown) => value is Payload,
): { revision: number } {
  const { baseRevision, payload } = readForm(body, { baseRevision: isRevision, payload: isPayload });
  if (record.revision !== baseRevision) throw new Refusal(409, 'revision_conflict');
  record.payload = payload;
  record.revision += 1;
  return { revision: record.revision };
}
