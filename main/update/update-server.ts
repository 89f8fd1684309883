/*
 * Loads the manifest and the installer over one shared request function, `get`, which sets the
 * deadline and turns failures into a `UserError` for the user. The manifest is read whole, up to a
 * limit, and then checked; the installer is handed to the caller as a stream.
 */
import { UserError } from '../../shared/user-error.ts';
import { readBytes } from '../kit/files/read-bytes.ts';
import { writeFailure } from '../kit/files/write-failure.ts';
import { type UpdateManifest, updateManifest } from './update-feed.ts';

const MAX_MANIFEST_BYTES = 32_768;
const MANIFEST_DEADLINE_MS = 15_000;
const INSTALLER_DEADLINE_MS = 300_000;

export function createUpdateServer(fetchImpl: typeof fetch) {
  /** The deadline covers the whole response. `read` is called only for one with a body. */
  async function get<Result>(
    address: string,
    deadline: number,
    read: (response: Response, body: ReadableStream<Uint8Array>) => Promise<Result>,
  ): Promise<Result> {
    try {
      // A redirect makes the request fail, so the content comes from the requested address itself.
      // The signal keeps running while the body is read.
      const response = await fetchImpl(address, {
        redirect: 'error',
        cache: 'no-store',
        credentials: 'omit',
        signal: AbortSignal.timeout(deadline),
      });
      // Without `await`, a rejection of `read` would bypass the `catch` below.
      if (response.ok && response.body) return await read(response, response.body);
      // Nobody reads this body, so it is cancelled to release the connection.
      await response.body?.cancel();
      throw new UserError(`Сервер обновлений вернул HTTP ${response.status}.`);
    } catch (error) {
      const failure = writeFailure(error, 'Проверьте диск и повторите.');
      // Errors that already have a text for the user, such as the HTTP status above, keep it. The
      // rest get the general text and stay attached as the cause.
      if (failure instanceof UserError) throw failure;
      throw new UserError('Не удалось загрузить обновление. Проверьте подключение и повторите.', {
        cause: error,
      });
    }
  }

  return {
    async readManifest(address: string): Promise<UpdateManifest> {
      const content = await get(address, MANIFEST_DEADLINE_MS, (response) =>
        readBytes(response, MAX_MANIFEST_BYTES, 'Описание обновления превышает лимит.'),
      );
      // This happens outside `get`, so content that can't be parsed is reported as a wrong answer
      // and not as a failed download.
      try {
        return updateManifest(content, address);
      } catch (cause) {
        if (cause instanceof UserError) throw cause;
        throw new UserError('Сервер обновлений вернул неверный ответ.', { cause });
      }
    },
    /** `write` receives the installer while it arrives. */
    download: (
      { installer }: UpdateManifest,
      write: (content: AsyncIterable<Uint8Array>) => Promise<void>,
    ): Promise<void> => get(installer, INSTALLER_DEADLINE_MS, (_, body) => write(body)),
  };
}
