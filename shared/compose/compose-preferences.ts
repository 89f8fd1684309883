export type ComposeTemplate = { id: string; name: string; subject: string; text: string };

export type ComposePreferences = {
  accountId: string;
  signature: string;
  templates: ComposeTemplate[];
  /** Remembered addresses, newest first. */
  recipients: string[];
};
