import { ZoomIn, ZoomOut } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { IconButton } from '../kit/icon-button.tsx';
import { InlineError } from '../kit/inline-error.tsx';
import type { ImageFile } from './open-preview.ts';
import { PreviewSpinner } from './preview-spinner.tsx';
import { PreviewViewport } from './preview-viewport.tsx';
import { useElementSize } from './use-element-size.ts';

const STEP = 1.25;
const MAX_ZOOM = 2;

type Props = { preview: ImageFile; filename: string; footer: (tools?: ReactNode) => ReactNode };

export function ImagePreview({ preview, filename, footer }: Props) {
  const viewport = useRef<HTMLElement>(null);
  const room = useElementSize(viewport);
  /** "broken" when the browser can't show it after all. */
  const [size, setSize] = useState<{ width: number; height: number } | 'broken'>();
  const [chosenZoom, setChosenZoom] = useState<number>();

  if (size === 'broken') {
    return (
      <>
        <InlineError>Предпросмотр этого изображения недоступен.</InlineError>
        {footer()}
      </>
    );
  }
  const fit = size && room.width > 0 ? Math.min(1, room.width / size.width, room.height / size.height) : 1;
  const zoom = chosenZoom ?? fit;
  const minimum = Math.min(0.25, fit);
  const percent = Math.max(1, Math.round(zoom * 100));

  return (
    <>
      <PreviewViewport ref={viewport}>
        {!size && <PreviewSpinner>Открываем вложение…</PreviewSpinner>}
        <img
          src={preview.url}
          alt={filename}
          style={size ? { width: size.width * zoom } : { visibility: 'hidden' }}
          onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
            setSize(width > 0 && height > 0 ? { width, height } : 'broken')
          }
          onError={() => setSize('broken')}
        />
      </PreviewViewport>
      {footer(
        size && (
          <div className="preview-tools" role="group" aria-label="Масштаб изображения">
            <IconButton
              label="Уменьшить изображение"
              disabled={zoom <= minimum}
              onClick={() => setChosenZoom(Math.max(minimum, zoom / STEP))}
            >
              <ZoomOut />
            </IconButton>
            <button
              type="button"
              className="button plain count"
              aria-label={`Уместить изображение, масштаб ${percent}%`}
              title="Уместить изображение"
              disabled={chosenZoom === undefined}
              onClick={() => {
                setChosenZoom(undefined);
                viewport.current?.scrollTo({ top: 0, left: 0 });
              }}
            >
              {percent}%
            </button>
            <IconButton
              label="Увеличить изображение"
              disabled={zoom >= MAX_ZOOM}
              onClick={() => setChosenZoom(Math.min(MAX_ZOOM, zoom * STEP))}
            >
              <ZoomIn />
            </IconButton>
          </div>
        ),
      )}
    </>
  );
}
