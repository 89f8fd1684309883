import type { AskGmail } from './gmail-client.ts';
import { labelFields } from './gmail-message.ts';

type LabelChange = { add?: readonly string[]; remove?: readonly string[] };

/** Adds and removes labels of a message. Removing a label that it doesn't have is no error. */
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
