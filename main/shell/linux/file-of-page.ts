import type { GivenFile } from '../../../shared/bridge/operation.ts';
import { isRecord } from '../../../shared/records.ts';
import type { DevToolsSession } from './devtools-pipe.ts';
import { fileExpression } from './page-transport.ts';

/** A piece is short enough to leave the main process free for other work in between. */
const PIECE_BYTES = 3_000_000;

/**
 * A file that the page hands over. The browser reads it for us, which is several times as fast as a call that carries
 * the content. `description` is what the page tells of it.
 */
export function fileOfPage(session: DevToolsSession, id: string, description: unknown): GivenFile {
  const told = isRecord(description) ? description : {};
  const size = Number(told.size);

  async function blobHandle(): Promise<string> {
    const { result } = await session.send('Runtime.evaluate', { expression: fileExpression(id) });
    const { objectId } = result;
    if (!objectId) throw new Error('The page no longer hands over this file');
    const { uuid } = await session.send('IO.resolveBlob', { objectId });
    // The page keeps the file for as long as its call lasts.
    await session.send('Runtime.releaseObject', { objectId });
    return `blob:${uuid}`;
  }

  return {
    name: String(told.name),
    size,
    async arrayBuffer() {
      const handle = await blobHandle();
      const content = new Uint8Array(size);
      for (let offset = 0; offset < size; ) {
        const { data } = await session.send('IO.read', { handle, offset, size: PIECE_BYTES });
        const piece = Buffer.from(data, 'base64');
        if (piece.length === 0 || offset + piece.length > size) throw new Error('The file has changed');
        content.set(piece, offset);
        offset += piece.length;
      }
      return content.buffer;
    },
  };
}
