import type { Readable } from 'node:stream';
import type { SendMailOptions } from 'nodemailer';
import type SMTPTransport from 'nodemailer/lib/smtp-transport';

export type SmtpOptions = SMTPTransport.Options;
type LeavingMessage = { createReadStream(): Readable };
export type SmtpTransport = {
  sendMail(message: SendMailOptions): Promise<SMTPTransport.SentMessageInfo>;
  verify(): Promise<true>;
  /** Adds a step that can modify a message just before it is sent. */
  use(step: 'stream', prepare: (mail: { message: LeavingMessage }, done: () => void) => void): unknown;
  close(): void;
};
