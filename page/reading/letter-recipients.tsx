import { useState } from 'react';
import type { MailAddress } from '../../shared/mail/message.ts';
import { HighlightedText } from '../kit/highlighted-text.tsx';
import { searchHitRanges } from '../kit/search-hits.ts';

const SHOWN = 5;

type Props = { to: readonly MailAddress[]; ownAddress: string; query: string };

/** To whom a letter went. A long list lets the letter begin first, unless the search found something in it. */
export function LetterRecipients({ to, ownAddress, query }: Props) {
  const [all, setAll] = useState(false);
  const names = to.map((recipient) => recipientLabel(recipient, query));
  const hidden = names.slice(SHOWN);
  const whole = all || hidden.length < 2 || hidden.some((name) => searchHitRanges(name, query).length > 0);
  return (
    <p>
      <span>
        Кому:{' '}
        <HighlightedText
          text={(whole ? names : names.slice(0, SHOWN)).join(', ') || ownAddress}
          query={query}
        />{' '}
        {!whole && (
          <button type="button" className="link-button" onClick={() => setAll(true)}>
            и ещё {hidden.length}
          </button>
        )}
      </span>
    </p>
  );
}

/** The name; the address where there is no name, or where the search found it. */
function recipientLabel({ name, address }: MailAddress, query: string): string {
  return name && searchHitRanges(address, query).length === 0 ? name : address;
}
