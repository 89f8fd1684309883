/*
 * Renders boxes with an icon, a title and a short explanation. `CloudMailboxNote` fills such a box
 * with a text that depends on how the sync service gets into the mailbox: with a stored password
 * or with a renewable permission.
 */
import { Info } from 'lucide-react';
import type { ReactNode } from 'react';
import type { MicrosoftConfiguration } from '../../shared/accounts/account.ts';
import { type CloudProvider, cloudProviderLabel } from './cloud-provider.ts';

/**
 * The children end up inside a paragraph, so they must be text or inline elements. A block element
 * there would be invalid HTML.
 */
export function HelpNote({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="help-note">
      <Info aria-hidden="true" />
      <div>
        <b>{title}</b>
        <p>{children}</p>
      </div>
    </div>
  );
}

/**
 * `mailbox` is undefined where the user has no choice of type. The sentence about the
 * organisation's permission then stays away.
 */
type CloudNoteProps = {
  provider: CloudProvider;
  mailbox?: MicrosoftConfiguration['mailbox'] | undefined;
};

/** Explains what connecting a mailbox on all devices means. */
export function CloudMailboxNote({ provider, mailbox }: CloudNoteProps) {
  const label = cloudProviderLabel(provider, mailbox);
  // "custom" stands for every mailbox connected with a password here, as `PasswordNote` passes it
  // for managed ones without a preset.
  if (provider === 'custom') {
    return (
      <HelpNote title={`${label} на всех устройствах`}>
        Velmora Sync хранит пароль для почтовой программы в зашифрованном виде. Ящик появится в браузере и на
        компьютерах с этим аккаунтом Velmora.
      </HelpNote>
    );
  }
  return (
    <HelpNote title={`${label} на всех ПК`}>
      Velmora Sync хранит и продлевает разрешение на чтение и отправку писем. Ящик появится на компьютерах с
      этим аккаунтом Velmora.
      {provider === 'outlook' && mailbox === 'work' && (
        <>
          <br />
          Организация должна разрешить Velmora доступ к ящику по IMAP и SMTP.
        </>
      )}
    </HelpNote>
  );
}
