/*
 * Lays out one open letter from its folder and subject down to the reply buttons. What can be
 * shown or pressed follows from `state.reading`: while it is 'loading' the files are unavailable,
 * at 'summary' a failure line offers another try, and only 'complete' enables the replies. A
 * translation is laid over the original, which stays mounted but hidden. Sender, files and buttons
 * are separate components that read the workspace themselves.
 */
import { Forward, Reply, ReplyAll } from 'lucide-react';
import { Fragment, memo } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MailAddress } from '../../shared/mail/message.ts';
import { colorAt } from '../accounts/account-colors.ts';
import { AttachmentList } from '../attachments/attachment-list.tsx';
import { Chip } from '../kit/controls/chip.tsx';
import { formatLetterDate } from '../kit/format.ts';
import { HighlightedText } from '../kit/lists/highlighted-text.tsx';
import { searchHitRanges } from '../kit/lists/search-hits.ts';
import { isListed } from '../messages/actions/message-place.ts';
import { NO_TEXT } from '../messages/list/row-texts.ts';
import { foldersOf } from '../model/known-folders.ts';
import { letterKey, messageKey, messageRef } from '../model/message-keys.ts';
import type { OpenMessage } from '../model/open-message.ts';
import { senderNameOf } from '../model/sender-name.ts';
import { folderLabelOf } from '../model/standard-folders.ts';
import { TranslationPanel } from '../translation/translation-panel.tsx';
import { useMailTranslation } from '../translation/use-mail-translation.ts';
import { viewFolderLabel } from '../workspace/list-texts.ts';
import { useWorkspace, useWorkspaceValue } from '../workspace/workspace.ts';
import { ImageLine, loadedImages } from './letter-images.tsx';
import { MessageBody } from './message-body.tsx';
import { ReaderThreadPanel } from './reader-thread-panel.tsx';

export function Letter({ message }: { message: OpenMessage }) {
  const { workspace, state, view } = useWorkspace();
  const { highlightQuery, accounts } = view;
  // The account may be missing from the list. Then the address line stays empty, and so does the
  // recipient line if the letter names nobody.
  const account = accounts.find(({ id }) => id === message.accountId);
  const loading = state.reading === 'loading';
  // In this state there is at most the beginning of the letter, so the failure line appears and
  // its button opens the same message again.
  const failed = state.reading === 'summary';
  // An empty text falls back to the preview as well. If both are empty after a failure, the line
  // doesn't claim to show a beginning, and the body gets an empty string instead of `NO_TEXT`,
  // which would wrongly say that the letter has no text.
  const text = message.text || message.preview;
  const images = loadedImages(message, state);
  // The user's choices for one letter don't apply to the next; an open conversation stays open.
  const { translation, translated } = useMailTranslation(message);
  // As the key of the fragment below, this makes React discard the body and the files with their
  // state when another letter is opened. The translation and conversation panels stand outside the
  // fragment and are kept.
  const key = letterKey(message);
  // The name of the open list fits only a letter that is in it. In a view across folders, or for a
  // letter opened from elsewhere, such as its conversation, the label comes from the letter's own
  // folder.
  const ownFolder = view.spansFolders || !isListed(message, view);
  // The original body is hidden, not removed, while a translated text is shown, so returning to it
  // doesn't build it again. If only the subject was translated, the original body stays visible.
  // The translated body gets neither document nor pictures, and the image line disappears with any
  // translation.
  return (
    <article className="letter">
      <p className="letter-place">
        <b className="tag">
          {ownFolder ? folderLabelOf(message, foldersOf(message, state)) : viewFolderLabel(state)}
        </b>
        <span className="ellipsis">{account?.email}</span>
      </p>
      {translated ? (
        <h2 lang={translated.targetLanguage} dir="auto">
          {translated.subject || 'Без темы'}
        </h2>
      ) : (
        <h2 dir="auto">
          <HighlightedText text={message.subject || 'Без темы'} query={highlightQuery} />
        </h2>
      )}
      <LetterSender message={message} account={account} />
      {translation && <TranslationPanel translation={translation} />}
      <Fragment key={key}>
        {failed && (
          <div className="status-line status-alert letter-failure" role="status">
            <span>Письмо не загрузилось{text && ', показано только его начало'}.</span>
            <button
              type="button"
              className="link-button"
              onClick={() => workspace.messages.openMessage(message)}
            >
              Повторить
            </button>
          </div>
        )}
        <div hidden={Boolean(translated?.text)}>
          <MessageBody
            loading={loading}
            document={message.document}
            appearance={message.documentAppearance}
            text={text || (failed ? '' : NO_TEXT)}
            openLink={workspace.reading.openLink}
            externalImages={images}
            searchQuery={highlightQuery}
          />
        </div>
        {translated?.text && (
          <MessageBody
            document={undefined}
            appearance={undefined}
            text={translated.text}
            textLanguage={translated.targetLanguage}
            openLink={workspace.reading.openLink}
            externalImages={undefined}
          />
        )}
        <LetterFiles message={message} loading={loading} />
      </Fragment>
      {view.desktop && (
        <ReaderThreadPanel
          message={message}
          summary={view.messages.find((listed) => messageKey(listed) === messageKey(message))}
          reading={loading}
          onOpen={(other) => workspace.messages.openMessage(other)}
        />
      )}
      <ReplyButtons message={message} />
      {!translated && <ImageLine message={message} />}
    </article>
  );
}

type FilesProps = { message: OpenMessage; loading: boolean };

/** Memoised, because there may be hundreds of files, and every click changes something in the workspace. */
const LetterFiles = memo(function LetterFiles({ message, loading }: FilesProps) {
  // Selects single values instead of the whole state, since `memo` can't hold back a redraw that
  // comes from a hook inside the component.
  const workspace = useWorkspaceValue((workspace) => workspace);
  // Must stay above the early return, because React needs the same hooks in the same order at
  // every render.
  const importing = useWorkspaceValue(({ get }) => get().calendarImportBusy);
  const { attachments = [] } = message;
  if (attachments.length === 0) return null;
  // The files are listed while the letter still loads, but `available` is false until then. The
  // owner for the preview is read at the click, so it is the current one and not that of the last
  // render.
  return (
    <AttachmentList
      message={messageRef(message)}
      attachments={attachments}
      available={!loading}
      onSave={workspace.reading.saveAttachmentFile}
      onPreview={(attachment, filename) =>
        workspace.openModal('attachmentPreview', {
          attachment,
          filename,
          owner: workspace.view().syncOwner,
        })
      }
      importing={importing}
      onImport={workspace.reading.importCalendarAttachment}
      onZipSaved={() => workspace.showToast('Архив вложений сохранён')}
    />
  );
});

type SenderProps = { message: OpenMessage; account: PublicMailAccount | undefined };

function LetterSender({ message, account }: SenderProps) {
  const { highlightQuery, search } = useWorkspace().view;
  const { from, to, date, uid } = message;
  const sender = senderNameOf(from);
  // The value of the search's sender field is marked in name and address in addition to the
  // general query, and not among the recipients.
  const senderQuery = search.options.from ?? '';
  // With no recipients this is an empty string, and the account's own address is shown instead.
  const recipients = to.map((recipient) => recipientLabel(recipient, highlightQuery)).join(', ');
  return (
    <header className="letter-sender">
      <Chip name={sender} color={colorAt(uid)} />
      <div>
        <p>
          <b>
            <HighlightedText text={sender} query={highlightQuery} secondaryQuery={senderQuery} />
          </b>{' '}
          {from.address && (
            <span>
              &lt;
              <HighlightedText text={from.address} query={highlightQuery} secondaryQuery={senderQuery} />
              &gt;
            </span>
          )}
        </p>
        <p>
          <span>
            Кому: <HighlightedText text={recipients || (account?.email ?? '')} query={highlightQuery} />
          </span>
        </p>
      </div>
      <time dateTime={date} title={date}>
        {formatLetterDate(date)}
      </time>
    </header>
  );
}

/** Returns the name, or the address if there is no name or the search found the address. */
function recipientLabel({ name, address }: MailAddress, query: string): string {
  return name && searchHitRanges(address, query).length === 0 ? name : address;
}

/** Enabled once the whole letter is loaded: a reply made from the list's summary would lack text and files. */
function ReplyButtons({ message }: { message: OpenMessage }) {
  const { workspace, state } = useWorkspace();
  // An empty text counts as loaded, while undefined means that the text hasn't arrived. Hence the
  // comparison with undefined instead of a test for truth.
  const whole = state.reading === 'complete' && message.text !== undefined;
  // Called while rendering, it returns the click handler for one mode. The type assertion relies
  // on the buttons being disabled until `whole` is true.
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
