import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { localDay } from '../../main/calendar/calendar-events.ts';
import { client as googleClient } from '../../tests/google-services/ask.ts';
import { createGoogleServices } from '../../tests/google-services/google-services.ts';
import { client } from '../../tests/sync-service/ask.ts';
import { createSyncService } from '../../tests/sync-service/sync-service.ts';
import { addGoogleAccount, connectGoogle } from './google-account.ts';
import { addSyncAccount } from './sync-account.ts';

test('after signing in to the sync service, the Gmail mailbox and the calendars work', async () => {
  const [google, service] = [createGoogleServices(), createSyncService()];
  await addGoogleAccount(google);
  const user = await addSyncAccount(service);
  connectGoogle(google, service, user);

  const ask = client(service, service.openSession(user).token);
  const { connections } = await ask('GET /v1/mail-connections');
  expect(connections).toMatchObject([{ provider: 'gmail', status: 'connected' }]);
  const path = `/v1/mail-connections/${connections[0].id}`;
  const { accessToken } = await ask(`POST ${path}/access-token`, {});
  const gmail = googleClient(google, 'gmail', accessToken);
  const { messages } = await gmail('GET /messages?labelIds=INBOX&fields=messages(id)');
  const ids = messages.map(({ id }: { id: string }) => id);
  const job = { id: randomUUID(), operation: 'gmailTrash', args: [{ ids }], accountId: 'local' };
  expect(await ask(`POST ${path}/mutations`, job)).toMatchObject({ result: { missingIds: [] } });
  expect(await gmail('GET /messages?labelIds=INBOX')).toMatchObject({ resultSizeEstimate: 0 });
  const { calendars, selectedIds } = await ask('GET /v1/calendar/google/state');
  expect(selectedIds).toHaveLength(calendars.length);
  const month = localDay(new Date()).slice(0, 7);
  const { events } = await ask('POST /v1/calendar/google/month', { month, refresh: false });
  expect(events).not.toHaveLength(0);
  expect([...google.malformed, ...service.malformed]).toEqual([]);
});
