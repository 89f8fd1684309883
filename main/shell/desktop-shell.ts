/** Everything that only a desktop can do. Every call is asynchronous; an adapter keeps no policy of its own. */

export type SecretStore = {
  /** Encrypts a text with a key that only this user's session can open. Fails when no such key can be had. */
  encrypt(text: string): Promise<Buffer>;
  decrypt(sealed: Buffer): Promise<string>;
  available(): Promise<boolean>;
  /** The service that keeps the key; "basic_text" when it would not really protect anything. */
  backend(): Promise<string>;
};

export type FileFilter = { name: string; extensions: string[] };
export type FileDialogs = {
  /** The chosen paths; empty when the user cancelled. */
  open(options: {
    title: string;
    filters?: FileFilter[];
    multiple?: boolean;
    directory?: boolean;
  }): Promise<string[]>;
  /** Undefined when the user cancelled. */
  save(options: { title: string; defaultName: string; filters?: FileFilter[] }): Promise<string | undefined>;
};
