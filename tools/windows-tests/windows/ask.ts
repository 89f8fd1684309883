import { request } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { deserialize, serialize } from 'node:v8';
import type { Errand } from '../errands.ts';

/** Sends a request to the Linux side. Doesn't use `fetch`, which tests replace. */
export function ask<Answer = void>(errand: Errand): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const call = request(process.env.VELMORA_ERRANDS ?? '', { method: 'POST' }, async (response) => {
      const content = await buffer(response);
      if (response.statusCode === 200) resolve(deserialize(content));
      else reject(new Error(content.toString()));
    });
    call.on('error', reject).end(serialize(errand));
  });
}
