import { expect, test } from 'vitest';
import { askSignedIn } from './ask.ts';
import { providerContacts } from './contact-import.ts';

test('contacts are available after their owner has agreed in the browser', async () => {
  const { service, user, ask } = askSignedIn();
  const contacts = [{ name: 'Борис', email: 'boris@example.org' }];
  providerContacts(user).google = { contacts, skipped: 1, duplicates: 0 };
  const begin = (syncOwner: string) =>
    ask('POST /v1/contacts/import/start', { syncOwner, provider: 'google' });

  expect(await begin('somebody')).toMatchObject({ error: 'contacts_provider_owner_changed' });
  const { id, authorizeUrl } = await begin(user.id);
  const attempt = `/v1/contacts/import/attempts/${id}`;
  expect(await ask(`GET ${attempt}`)).toEqual({ status: 'pending' });
  expect(service.answerSignInPage(authorizeUrl)).toBe(true);
  expect(await ask(`GET ${attempt}`)).toMatchObject({ status: 'ready', preview: { contacts, skipped: 1 } });
  expect(await ask(`DELETE ${attempt}`)).toMatchObject({ status: 204 });
  expect(await ask(`GET ${attempt}`)).toMatchObject({ status: 404 });

  const refused = await begin(user.id);
  service.answerSignInPage(refused.authorizeUrl, false);
  expect(await ask(`GET /v1/contacts/import/attempts/${refused.id}`)).toEqual({ status: 'denied' });
});
