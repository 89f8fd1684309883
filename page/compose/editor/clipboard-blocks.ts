import {
  type ComposeBlock,
  type ComposeDocument,
  normalizeComposeDocument,
} from '../../../shared/compose/compose-document.ts';
import { composeDocumentPlainText } from '../compose-draft.ts';

/** Only this program reads this type; other programs take the plain text. */
const BLOCKS_TYPE = 'application/x-velmora-letter';

export function copyBlocks(clipboard: DataTransfer, blocks: ComposeBlock[]): void {
  clipboard.setData('text/plain', composeDocumentPlainText({ blocks }));
  clipboard.setData(BLOCKS_TYPE, JSON.stringify({ blocks }));
}

/** Returns the blocks that were copied from a letter, if the clipboard holds any. */
export function copiedBlocks(clipboard: DataTransfer): ComposeBlock[] | undefined {
  const data = clipboard.getData(BLOCKS_TYPE);
  try {
    const document: ComposeDocument | undefined =
      data === '' ? undefined : normalizeComposeDocument(JSON.parse(data));
    return document?.blocks;
  } catch {
    return undefined;
  }
}
