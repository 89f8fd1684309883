/*
 * Offers a button that unfolds the letters of the open message's conversation. Opening it asks the
 * desktop bridge for the list, and a single state object holds the result together with the key of
 * the message it was requested for. That state survives a change of message as long as the new one
 * has the same key or occurs in the list; otherwise it is dropped during rendering. Conversation
 * draws the list and reports a chosen letter through onOpen, leaving the actual switch to the
 * parent.
 */
import { ChevronDown, LoaderCircle, MessagesSquare } from 'lucide-react';
import { useId, useLayoutEffect, useRef, useState } from 'react';
import type { MessageSummary, ThreadListing } from '../../shared/mail/message.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { formatDay } from '../kit/format.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { trackNewestRequest } from '../kit/state/newest-request.ts';
import { countHint, type KnownThread, shownThreadCount } from '../messages/feed/thread-count.ts';
import {
  AttachmentIndicator,
  ThreadCountBadge,
  threadCountLabel,
} from '../messages/list/message-indicators.tsx';
import { messageKey, messageRef } from '../model/message-keys.ts';
import type { OpenMessage } from '../model/open-message.ts';

type Props = {
  message: OpenMessage;
  /** The message's row in the list, if it is listed. */
  summary: MessageSummary | undefined;
  reading: boolean;
  onOpen: (message: MessageSummary) => void;
};

/** The state of one conversation. It stays while the user opens other messages of the same conversation. */
type PanelState = {
  /**
   * The message that was open at the last toggle, not an identifier of the whole conversation.
   */
  key: string;
  expanded: boolean;
  /**
   * Survives closing and failed reloads, so the old list can be shown while a new one is fetched.
   */
  known?: KnownThread | undefined;
  loading?: boolean;
  error?: string;
};

export function ReaderThreadPanel({ message, summary, reading, onOpen }: Props) {
  const [state, setState] = useState<PanelState>();
  // Passed as an initialiser, so one tracker lasts as long as the component and can compare
  // requests from different renders.
  const [requests] = useState(trackNewestRequest);
  const id = useId();
  const key = messageKey(message);
  // If the list of letters 1 and 2 was loaded at letter 1, moving to 2 keeps the panel through
  // this check, and moving to 3 drops it. Before the first answer only the key can match.
  const isInside = state?.known?.result.messages.some((other) => messageKey(other) === key);
  const panel = state && (state.key === key || isInside) ? state : undefined;
  // For another conversation the panel starts closed.
  if (state && !panel) setState(undefined);
  // The row in the list is preferred if it has a count; otherwise the open message is used.
  const reference = summary?.threadCount === undefined ? message : summary;
  const { count, partial } = shownThreadCount(reference, panel?.known);
  const label = threadCountLabel(count, partial);
  // With no such header, no count label and no panel state, nothing suggests a conversation and
  // the component renders nothing.
  const hasRelatives = message.messageId || message.references?.length || message.inReplyTo;
  // Hooks have to stay above this return, because React needs the same ones in each render.
  if (!panel && !hasRelatives && !label) return null;

  async function toggle() {
    // Begun for closing too, so that an answer still under way can't open the panel again.
    const isNewest = requests.begin();
    const known = panel?.known;
    if (panel?.expanded) return setState({ key, expanded: false, known });
    // The list is requested on each opening, even if one is known; the known one stays visible
    // meanwhile.
    setState({ key, expanded: true, known, loading: true });
    let answer: Partial<PanelState>;
    try {
      const result = await requireDesktopBridge().listThread(messageRef(message));
      // reference comes from the render in which the button was clicked, so the hint keeps the
      // count of that time and a later change in the row can be noticed.
      answer = { known: { result, hint: countHint(reference) } };
    } catch (failure) {
      answer = { error: errorMessage(failure) };
    }
    // A failure carries no known, so the earlier list remains beside the error; a success
    // overrides it through the later spread. Leaving out loading ends the progress note. If
    // another message is open by now, the old key no longer matches, and the state lasts only if
    // the list contains that message.
    if (isNewest()) setState({ key, expanded: true, known, ...answer });
  }

  return (
    <section className="thread-panel" aria-label="Цепочка писем">
      <button
        type="button"
        className="button plain"
        aria-expanded={panel?.expanded ?? false}
        aria-controls={id}
        aria-description={label || undefined}
        disabled={reading}
        onClick={toggle}
      >
        <MessagesSquare />
        Переписка
        <ThreadCountBadge count={count} partial={partial} />
        <ChevronDown className="chevron" />
      </button>
      {panel?.expanded && (
        <div id={id}>
          {panel.loading && (
            <p className="note" role="status">
              <LoaderCircle className="spin" /> Ищем письма в этом аккаунте…
            </p>
          )}
          {panel.error && <InlineError>{panel.error}</InlineError>}
          {panel.known && <Conversation thread={panel.known.result} openKey={key} onOpen={onOpen} />}
        </div>
      )}
    </section>
  );
}

type ConversationProps = Pick<Props, 'onOpen'> & { thread: ThreadListing; openKey: string };

function Conversation({ thread, openKey, onOpen }: ConversationProps) {
  const { messages, partial } = thread;
  const list = useRef<HTMLOListElement>(null);
  // The button stands at the end of a letter, so the list below it may open out of sight.
  useLayoutEffect(() => {
    // Does not scroll if the list is already in view, and does nothing if a note is shown in its
    // place. It runs once per mount, so a reloaded list does not move the page.
    list.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  // A single message makes no conversation. A partial result may have missed letters, so it is not
  // reported as finding none.
  if (messages.length <= 1) {
    return (
      <p className="note">
        {partial ? 'Не удалось проверить всю переписку.' : 'Связанные письма не найдены.'}
      </p>
    );
  }
  return (
    <>
      {partial && <p className="note">Показана часть переписки.</p>}
      <ol ref={list}>
        {messages.map((message) => {
          const key = messageKey(message);
          // The open letter stays in the list to show the reader's place, but a click on it is not
          // passed to onOpen.
          const isOpen = key === openKey;
          return (
            <li key={key}>
              <button
                type="button"
                className="list-item"
                aria-current={isOpen || undefined}
                aria-description={message.hasAttachments ? 'Есть вложения' : undefined}
                onClick={() => !isOpen && onOpen(message)}
              >
                <span className="ellipsis">{message.subject || 'Без темы'}</span>
                <small className="ellipsis">{message.from.name || message.from.address}</small>
                {message.hasAttachments && <AttachmentIndicator />}
                <time dateTime={message.date}>{formatDay(message.date)}</time>
              </button>
            </li>
          );
        })}
      </ol>
    </>
  );
}
