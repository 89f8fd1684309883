import type { Page } from 'playwright';
import type { ComposeBlock } from '../../shared/compose/compose-document.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import { median } from './median.ts';
import { measureInPage } from './page-in-browser.ts';

const BLOCKS = 200;
const CHARACTERS = 100_000;
const RUNS = 31;
const SENTENCE = 'Посылаю договор и смету на согласование, посмотрите пункты четыре и семь. ';

/** Measures the time from a key press to the painted character in a long letter, compared with a short one. */
export const typeInBlocks = () =>
  measureTyping(`typing in ${BLOCKS} blocks with ${CHARACTERS} characters`, {
    bodyDocument: { blocks: longBlocks() },
  });

export const typeInPlainText = () =>
  measureTyping(`typing in ${CHARACTERS} characters of plain text`, { text: longText(CHARACTERS) });

function measureTyping(name: string, body: Partial<PublicDraft>) {
  return measureInPage(async (open) => {
    const measure = async (letter: Partial<PublicDraft>) => {
      const page = await open({ drafts: [{ ...emptyDraft, ...letter }] });
      await page.getByRole('button', { name: /^Черновики/ }).click();
      await page.locator('.draft-row').click();
      await page.getByRole('dialog').waitFor();
      return median(await typingTimes(page));
    };
    const yardstick = await measure({ text: 'Привет' });
    return { name, value: await measure(body), yardstick, goal: 16 };
  });
}

const emptyDraft: PublicDraft = {
  id: 'd',
  accountId: 'a',
  to: '',
  cc: '',
  bcc: '',
  subject: '',
  text: '',
  attachments: [],
  updatedAt: '2026-10-05T10:00:00.000Z',
};

function longText(length: number): string {
  const lines = SENTENCE.repeat(8).trimEnd();
  return `${lines}\n`.repeat(Math.ceil(length / lines.length)).slice(0, length);
}

function longBlocks(): ComposeBlock[] {
  return Array.from({ length: BLOCKS }, () => ({ type: 'paragraph', text: longText(CHARACTERS / BLOCKS) }));
}

function typingTimes(page: Page): Promise<number[]> {
  return page.evaluate(async (runs) => {
    const fields = document.querySelectorAll<HTMLTextAreaElement>('.compose-editor textarea');
    const field = fields[Math.floor(fields.length / 2)];
    const middle = field?.value.indexOf(' ', field.value.length / 2) ?? 0;
    field?.focus();
    field?.setSelectionRange(middle, middle);
    const times: number[] = [];
    for (let run = 0; run < runs; run += 1) {
      // Waits until the work that follows a key press, such as saving, is finished.
      await new Promise((resolve) => setTimeout(resolve, 60));
      times.push(await window.paintTime(() => document.execCommand('insertText', false, 'ф')));
    }
    return times;
  }, RUNS);
}
