export const MAX_TEMPLATES = 20;
export const TEMPLATE_LENGTHS = { name: 80, subject: 998, text: 16_000 };
export const MAX_PLAIN_SIGNATURE_LENGTH = 2_000;

export type ComposeTemplate = { id: string; name: string; subject: string; text: string };

export type ComposePreferences = {
  accountId: string;
  signature: string;
  templates: ComposeTemplate[];
  /** Remembered addresses, newest first. */
  recipients: string[];
};
