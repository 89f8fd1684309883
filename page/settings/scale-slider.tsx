import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { SCALE_MAX, SCALE_MIN, SCALE_STEP } from '../model/appearance.ts';

type Props = { scale: number; onChange: (scale: number) => void };

/**
 * The interface takes its new size when the slider is released. At once, the slider would move away from the mouse that
 * drags it, and the window would jump back and forth between two sizes.
 */
export function ScaleSlider({ scale, onChange }: Props) {
  const slider = useRef<HTMLInputElement>(null);
  const [dragged, setDragged] = useState<number>();
  const shown = dragged ?? scale;

  const release = useEffectEvent(() => {
    setDragged(undefined);
    if (slider.current) onChange(slider.current.valueAsNumber);
  });
  useEffect(() => {
    // Only the browser's own event tells the end of a drag. A key press ends at once.
    const input = slider.current;
    const onRelease = () => release();
    input?.addEventListener('change', onRelease);
    return () => input?.removeEventListener('change', onRelease);
  }, []);

  return (
    <label className="setting-row">
      <span>Масштаб интерфейса</span>
      <span className="scale-choice">
        <small aria-hidden="true">А</small>
        <input
          ref={slider}
          type="range"
          min={SCALE_MIN}
          max={SCALE_MAX}
          step={SCALE_STEP}
          value={shown}
          aria-valuetext={`${shown}%`}
          onChange={({ target }) => setDragged(target.valueAsNumber)}
        />
        <span aria-hidden="true">А</span>
        <output>{shown}%</output>
      </span>
    </label>
  );
}
