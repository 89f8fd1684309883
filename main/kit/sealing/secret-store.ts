export type SecretStore = {
  /** Encrypts with a key that only this user's session can read. Rejects if there is no such key. */
  encrypt(content: Buffer): Promise<Buffer>;
  /** Rejects with `CONTENT_UNREADABLE` if the bytes are damaged or their key is lost for good. */
  decrypt(sealed: Buffer): Promise<Buffer>;
  available(): Promise<boolean>;
  /** The name of the service that keeps the key; "basic_text" if the key is not really protected. */
  backend(): Promise<string>;
  /** Tells the user what to install if nothing can be encrypted here. Only Linux may lack its keyring. */
  advice?(): Promise<string | undefined>;
};
