import type { AskGmail } from './gmail-client.ts';
import { labelFields } from './gmail-message.ts';

type LabelChange = { add?: readonly string[]; remove?: readonly string[] };

/** Gives a message labels and takes others away. One that it lacks anyway is no failure. */
export async function modify(
  ask: AskGmail,
  id: string,
  { add = [], remove = [] }: LabelChange,
): Promise<void> {
  if (add.length === 0 && remove.length === 0) return;
  await ask(`/messages/${id}/modify`, {
    method: 'POST',
    query: { fields: labelFields },
    body: { addLabelIds: add, removeLabelIds: remove },
  });
}
