/*
 * Draws a fixed miniature of the mail window out of sample folders and letters; it has no handlers
 * and reads no real mail. Its one input, `focus`, marks the folder column with `data-dimmed`, and
 * `focus || undefined` makes React leave the attribute out when focus is off instead of writing
 * "false". The wrapper has the role and label of an image, so assistive technology gets one
 * picture, not a list of letters.
 */
import { Inbox, Send, Star } from 'lucide-react';
import { BrandMark } from '../kit/look/brand.tsx';

/** A small preview of the window in the current theme and accent colour. */
export function AppearancePreview({ focus }: { focus: boolean }) {
  return (
    <div className="appearance-preview" role="img" aria-label="Предпросмотр почты">
      <div className="preview-folders" data-dimmed={focus || undefined}>
        <b>
          <BrandMark size={18} /> Velmora Mail
        </b>
        <span data-selected>
          <Inbox /> Входящие
        </span>
        <span>
          <Star /> Избранное
        </span>
        <span>
          <Send /> Отправленные
        </span>
      </div>
      <div className="preview-messages">
        <p>
          <b>Входящие</b> <small>Предпросмотр</small>
        </p>
        <div data-selected>
          <i className="dot" title="Непрочитанное" />
          <b>Дина Чехова</b>
          <time>10:12</time>
          <span>Подписи к работам</span>
        </div>
        <div>
          <b>Глеб Санин</b>
          <time>09:41</time>
          <span>План выставки</span>
          <Star className="preview-star" />
        </div>
      </div>
    </div>
  );
}
