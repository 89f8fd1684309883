import {
  Archive,
  ArrowLeft,
  Forward,
  Inbox,
  LoaderCircle,
  Mail,
  MailOpen,
  OctagonAlert,
  Reply,
  ReplyAll,
  ShieldCheck,
  Star,
  Trash2,
} from 'lucide-react';
import type { MailAddress } from '../../shared/mail/message.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { accountInitials } from '../kit/format.ts';
import { HighlightedText } from '../kit/highlighted-text.tsx';
import { IconButton } from '../kit/icon-button.tsx';
import { searchHitRanges } from '../kit/search-hits.ts';
import { messageKey } from '../messages/message-keys.ts';
import { foldersOf, isListed, openMessagePlace } from '../messages/message-place.ts';
import { folderLabelOf } from '../messages/standard-folders.ts';
import { MessageBody } from '../reading/message-body.tsx';
import { colorAt } from './constants.ts';
import { hasDialog } from './dialogs.tsx';
import { viewFolderLabel } from './list-texts.ts';
import { WelcomePane } from './welcome-pane.tsx';
import { useWorkspace } from './workspace.ts';
import type { OpenMessage } from './workspace-state.ts';

const dayAndTime = { day: 'numeric', month: 'long', hour: '2-digit', minute: '2-digit' } as const;
const thisYear = new Intl.DateTimeFormat('ru', dayAndTime);
const anyYear = new Intl.DateTimeFormat('ru', { ...dayAndTime, year: 'numeric' });

export function ReadingPane() {
  const { state } = useWorkspace();
  const { openMessage, reading } = state;
  return (
    <main className="reading-pane" aria-label="Просмотр письма" data-pane="reader">
      {openMessage ? (
        <>
          <ReaderToolbar message={openMessage} />
          <div className="reader-content" key={messageKey(openMessage)}>
            <Letter message={openMessage} />
          </div>
        </>
      ) : reading === 'loading' ? (
        <Loading />
      ) : (
        <WelcomePane />
      )}
    </main>
  );
}

function Loading() {
  return (
    <p className="reader-loading">
      <LoaderCircle className="spin" />
      Загружаем письмо…
    </p>
  );
}

function ReaderToolbar({ message }: { message: OpenMessage }) {
  const { workspace, state, view } = useWorkspace();
  const { busy } = state;
  const place = openMessagePlace(message, state, view);
  const key = messageKey(message);
  const read = (view.messages.find((listed) => messageKey(listed) === key) ?? message).read;
  return (
    <div className="reader-toolbar" role="toolbar" aria-label="Действия с письмом">
      <IconButton label="Вернуться к списку" onClick={workspace.closeOpenMessage}>
        <ArrowLeft />
      </IconButton>
      <IconButton
        label="В архив"
        disabled={busy || place.archive}
        onClick={() => workspace.moveOpenMessage(message, 'archive')}
      >
        <Archive />
      </IconButton>
      <IconButton
        label={place.junk ? 'Не спам' : 'В спам'}
        disabled={busy}
        onClick={() => workspace.runBulkAction([message], place.junk ? 'notSpam' : 'spam')}
      >
        {place.junk ? <ShieldCheck /> : <OctagonAlert />}
      </IconButton>
      <IconButton
        label="В корзину"
        disabled={busy || place.trash}
        onClick={() => workspace.moveOpenMessage(message, 'trash')}
      >
        <Trash2 />
      </IconButton>
      {(place.archive || place.trash) && (
        <IconButton
          label="Вернуть во входящие"
          disabled={busy}
          onClick={() => workspace.moveOpenMessage(message, 'restore')}
        >
          <Inbox />
        </IconButton>
      )}
      <hr />
      <IconButton
        label={read ? 'Отметить непрочитанным' : 'Отметить прочитанным'}
        disabled={busy}
        onClick={() => workspace.setMessageFlags(message, { read: !read })}
      >
        {read ? <Mail /> : <MailOpen />}
      </IconButton>
      <IconButton
        label={message.starred ? 'Убрать из избранного' : 'Добавить в избранное'}
        className="star-button"
        pressed={message.starred}
        disabled={busy}
        onClick={() => workspace.setMessageFlags(message, { starred: !message.starred })}
      >
        <Star />
      </IconButton>
    </div>
  );
}

function Letter({ message }: { message: OpenMessage }) {
  const { workspace, state, view } = useWorkspace();
  const { highlightQuery, accounts } = view;
  const account = accounts.find(({ id }) => id === message.accountId);
  const sender = message.from.name || message.from.address;
  const senderQuery = view.search.options.from ?? '';
  const ownFolder = view.allFolders || !isListed(message, view);
  return (
    <article className="letter">
      <p className="letter-place">
        <b>{ownFolder ? folderLabelOf(message, foldersOf(message, state)) : viewFolderLabel(state)}</b>
        <span className="ellipsis">{account?.email}</span>
      </p>
      <h2>
        <HighlightedText text={message.subject || 'Без темы'} query={highlightQuery} />
      </h2>
      <header className="letter-sender">
        <span className="chip" style={{ '--chip': colorAt(message.uid) }}>
          {accountInitials(sender)}
        </span>
        <div>
          <p>
            <b>
              <HighlightedText text={sender} query={highlightQuery} secondaryQuery={senderQuery} />
            </b>{' '}
            <span>
              &lt;
              <HighlightedText
                text={message.from.address}
                query={highlightQuery}
                secondaryQuery={senderQuery}
              />
              &gt;
            </span>
          </p>
          <p>
            <span>
              Кому:{' '}
              <HighlightedText
                text={recipients(message.to, highlightQuery) || (account?.email ?? '')}
                query={highlightQuery}
              />
            </span>
          </p>
        </div>
        <time dateTime={message.date} title={message.date}>
          {letterDate(message.date)}
        </time>
      </header>
      {state.reading === 'loading' ? (
        <Loading />
      ) : (
        <MessageBody
          document={message.document}
          appearance={message.documentAppearance}
          text={message.text || message.preview || 'В этом письме нет текстового содержимого.'}
          openLink={(address) => workspace.reporting(requireDesktopBridge().openExternal(address))}
          externalImages={undefined}
          searchQuery={highlightQuery}
        />
      )}
      <ReplyButtons message={message} />
    </article>
  );
}

/** Offered once the whole letter is there: an answer made from the list's summary would lose text and files. */
function ReplyButtons({ message }: { message: OpenMessage }) {
  const { workspace, state } = useWorkspace();
  const whole = state.reading === 'complete' && (state.demo || message.text !== undefined);
  if (!hasDialog('compose') && !state.demo) return null;
  const reply = (mode: 'reply' | 'replyAll' | 'forward') => () =>
    workspace.startReply(message as Parameters<typeof workspace.startReply>[0], mode);
  return (
    <div className="reply-buttons">
      <button type="button" className="button primary" disabled={!whole} onClick={reply('reply')}>
        <Reply />
        Ответить
      </button>
      <button type="button" className="button" disabled={!whole} onClick={reply('replyAll')}>
        <ReplyAll />
        Ответить всем
      </button>
      <button type="button" className="button" disabled={!whole} onClick={reply('forward')}>
        <Forward />
        Переслать
      </button>
    </div>
  );
}

/** Names; an address where there is no name, or where the search found it. */
function recipients(to: readonly MailAddress[], query: string): string {
  return to
    .map(({ name, address }) => (name && searchHitRanges(address, query).length === 0 ? name : address))
    .join(', ');
}

function letterDate(date: string): string {
  const moment = new Date(date);
  if (Number.isNaN(moment.getTime())) return '';
  return (moment.getFullYear() === new Date().getFullYear() ? thisYear : anyYear).format(moment);
}
