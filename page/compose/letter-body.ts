/*
 * Gathers the ways to change a letter's body, from typing to templates and signatures. The session
 * owns the draft; kept here are only the undo history and the caret last reported by the field.
 * Whole documents and inserted text are measured first, and if they fit, an old error is cleared
 * and the change is recorded and written to the session. Undo and redo write to the session
 * directly, so they don't count as new changes.
 */
import {
  COMPOSE_BLOCKS_MAX,
  COMPOSE_TEXT_MAX,
  type ComposeDocument,
} from '../../shared/compose/compose-document.ts';
import type { ComposeTemplate } from '../../shared/compose/compose-preferences.ts';
import { BodyHistory, type LetterBody } from './body-history.ts';
import { composeDocumentPlainText } from './compose-draft.ts';
import type { ComposeSession } from './compose-session.ts';
import { newParagraph } from './editor/blocks.ts';

export type LetterBodyActions = ReturnType<typeof createLetterBody>;

/** Makes all changes of the letter's text, keeps them within the limits of a letter and lets the user undo them. */
export function createLetterBody(session: ComposeSession, now: () => number) {
  const history = new BodyHistory();
  let caret = 0;

  // The history has to see the draft before session.edit replaces it. Without a subject the draft
  // keeps its own.
  function change(body: LetterBody, subject?: string): void {
    history.record(session.get().draft, body, now());
    session.edit({ ...body, ...(subject !== undefined && { subject }) });
  }

  const changeText = (text: string) => change({ text });

  /** Returns false, and changes nothing, if the letter would become too long. */
  function changeDocument(bodyDocument: ComposeDocument, subject?: string): boolean {
    // The plain text is derived from the document and stored along with it, so the two agree.
    const text = composeDocumentPlainText(bodyDocument);
    if (text.length > COMPOSE_TEXT_MAX || bodyDocument.blocks.length > COMPOSE_BLOCKS_MAX) {
      reportExcess();
      return false;
    }
    clearError();
    change({ text, bodyDocument }, subject);
    return true;
  }

  /** Replaces the plain text by the joined parts. False, without a change, if they are too long. */
  function insertText(parts: string[], tooLong: string, subject?: string): boolean {
    // Empty parts are dropped, so inserting into an empty letter leaves no blank lines around the
    // insertion.
    const text = parts.filter((part) => part !== '').join('\n\n');
    if (text.length > COMPOSE_TEXT_MAX) {
      session.showError(tooLong);
      return false;
    }
    clearError();
    change({ text }, subject);
    return true;
  }

  const reportExcess = () =>
    session.showError('Письмо слишком длинное. Сократите текст или уберите несколько блоков.');

  function clearError(): void {
    // Spares the session an update when no error is shown.
    if (session.get().error) session.showError('');
  }

  // The returned boolean tells whether there was a step to take.
  const travel = (step: 'undo' | 'redo') => (): boolean => {
    const body = history[step](session.get().draft);
    if (body)
      session.edit({ text: body.text, ...(body.bodyDocument && { bodyDocument: body.bodyDocument }) });
    return body !== undefined;
  };

  return {
    changeText,
    changeDocument,
    undo: travel('undo'),
    redo: travel('redo'),
    reportCaret(position: number): void {
      caret = position;
    },
    reportExcess,
    reportBlockLimit: () => session.showError('В одном письме может быть не больше 200 блоков.'),

    /** Returns false if there was no room. */
    insertTemplate(template: ComposeTemplate): boolean {
      const { text, subject, bodyDocument } = session.get().draft;
      // A subject already entered wins; the template's fills only an empty one.
      const newSubject = subject || template.subject;
      if (bodyDocument) {
        const inserted = template.text ? [newParagraph(template.text)] : [];
        return changeDocument({ blocks: [...inserted, ...bodyDocument.blocks] }, newSubject);
      }
      const tooLong = 'Сократите текст письма, чтобы вставить шаблон.';
      if (!insertText([template.text, text], tooLong, newSubject)) return false;
      // Puts the caret behind the template, so a signature inserted next lands between it and the
      // older text.
      caret = template.text.length;
      return true;
    },

    /** Returns false if there was no room. */
    insertSignature(signature: string): boolean {
      const { text, bodyDocument } = session.get().draft;
      const insert = `-- \n${signature}`;
      // A signature already in the letter counts as success, so asking twice doesn't add it twice.
      if (text.includes(insert)) return true;
      if (bodyDocument) return changeDocument({ blocks: [...bodyDocument.blocks, newParagraph(insert)] });
      // With the caret at 5, "Hello world" is split into "Hello" and " world" around the
      // signature. At 0 the signature comes first.
      return insertText(
        [text.slice(0, caret), insert, text.slice(caret)],
        'Сократите текст письма, чтобы вставить подпись.',
      );
    },
  };
}
