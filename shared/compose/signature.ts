export type SignatureBlock =
  | { type: 'text'; text: string; style: 'normal' | 'bold' | 'italic' }
  | { type: 'link'; text: string; href: string }
  | { type: 'image'; mimeType: 'image/png' | 'image/jpeg'; content: string; alt: string };

export type SignatureTemplate = { id: string; name: string; blocks: SignatureBlock[] };

export type AccountSignatureFields = {
  /** Absent: the account's groups decide. Null: no signature. */
  templateId?: string | null;
  title: string;
  website: string;
  personalUrl: string;
};

export type SignatureSettings = {
  templates: SignatureTemplate[];
  accounts: Record<string, AccountSignatureFields>;
  groups: Record<string, string>;
};
export type RevisedSignatureSettings = SignatureSettings & { revision: string };

/** The signature of one message, variables already filled in. */
export type MessageSignature = {
  /** Absent: the default was used. Null: the user wants none. */
  choice?: string | null;
  blocks: SignatureBlock[];
};
