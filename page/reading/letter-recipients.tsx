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
  const isLong = hidden.length > 1 && !hidden.some((name) => searchHitRanges(name, query).length > 0);
  return (
    <p>
      <span>
        Кому:{' '}
        <HighlightedText
          text={(isLong && !all ? names.slice(0, SHOWN) : names).join(', ') || ownAddress}
          query={query}
        />{' '}
        {isLong && (
          <button type="button" className="link-button" aria-expanded={all} onClick={() => setAll(!all)}>
            {all ? 'Свернуть' : `и ещё ${hidden.length}`}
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
