import { ZoomIn, ZoomOut } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { errorMessage } from '../kit/process/error-message.ts';
import type { ImageFile } from './open-picture.ts';
import { brokenPicture } from './preview-data.ts';
import { PreviewViewport } from './preview-viewport.tsx';
import { useElementSize } from './use-element-size.ts';

const STEP = 1.25;
const MAX_ZOOM = 2;

type Props = { preview: ImageFile; filename: string; footer: (tools?: ReactNode) => ReactNode };

export function ImagePreview({ preview, filename, footer }: Props) {
  const { width, height, element, ended } = preview;
  const viewport = useRef<HTMLElement>(null);
  const place = useRef<HTMLDivElement>(null);
  const room = useElementSize(viewport);
  const [chosenZoom, setChosenZoom] = useState<number>();
  /** True after the picture's process has ended. */
  const [isGone, setGone] = useState(false);

  useLayoutEffect(() => {
    // `moveBefore` keeps the frame's document; `append` would load it again.
    place.current?.moveBefore(element, null);
    element.hidden = false;
    element.inert = true;
    const leave = () => setGone(true);
    ended.addEventListener('abort', leave);
    return () => ended.removeEventListener('abort', leave);
  }, [element, ended]);

  if (isGone) {
    return (
      <>
        <InlineError>{errorMessage(brokenPicture())}</InlineError>
        {footer()}
      </>
    );
  }
  const isMeasured = room.width > 0;
  const fit = isMeasured ? Math.min(1, room.width / width, room.height / height) : 1;
  const zoom = chosenZoom ?? fit;
  const minimum = Math.min(0.25, fit);
  const percent = Math.max(1, Math.round(zoom * 100));

  return (
    <>
      <PreviewViewport ref={viewport}>
        <div
          ref={place}
          className="preview-picture"
          role="img"
          aria-label={filename}
          // Drawn in its own size first, a photograph would take seconds.
          hidden={!isMeasured}
          style={{ width: width * zoom, height: height * zoom }}
        />
      </PreviewViewport>
      {footer(
        isMeasured && (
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
