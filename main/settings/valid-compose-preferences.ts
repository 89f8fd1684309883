import {
  type ComposePreferences,
  type ComposeTemplate,
  MAX_PLAIN_SIGNATURE_LENGTH,
  MAX_TEMPLATES,
  TEMPLATE_LENGTHS,
} from '../../shared/compose/compose-preferences.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { inputText } from '../kit/input/input-text.ts';

export const MAX_TEMPLATES_BYTES = 64 * 1024;

type Preferences = Pick<ComposePreferences, 'signature' | 'templates'>;

/** Checks an account's settings before they are stored, wherever they come from. */
export function validatePreferences(input: { signature?: unknown; templates?: unknown }): Preferences {
  const signature = inputText(input.signature, 'подпись', MAX_PLAIN_SIGNATURE_LENGTH).trim();
  if (!Array.isArray(input.templates) || input.templates.length > MAX_TEMPLATES) {
    throw new UserError('Можно сохранить не более 20 шаблонов для одного аккаунта.');
  }
  const templates = input.templates.map(readTemplate);
  if (new Set(templates.map(({ id }) => id)).size < templates.length) throw badTemplate();
  if (Buffer.byteLength(JSON.stringify(templates)) > MAX_TEMPLATES_BYTES) {
    throw new UserError('Сократите общий объём шаблонов аккаунта до 64 КБ.');
  }
  return { signature, templates };
}

function readTemplate(value: unknown): ComposeTemplate {
  const source = isRecord(value) ? value : {};
  const template = {
    id: inputText(source.id, 'идентификатор шаблона', 100),
    name: inputText(source.name, 'название шаблона', TEMPLATE_LENGTHS.name).trim(),
    subject: inputText(source.subject, 'тема шаблона', TEMPLATE_LENGTHS.subject).trim(),
    text: inputText(source.text, 'текст шаблона', TEMPLATE_LENGTHS.text),
  };
  if (!template.id || !template.name || /[\r\n]/.test(template.subject)) throw badTemplate();
  return template;
}

const badTemplate = () => new UserError('Проверьте название и тему шаблона.');
