import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { SCALE_MAX, SCALE_MIN, SCALE_STEP } from '../model/appearance.ts';

type Props = { scale: number; onChange: (scale: number) => void };

/**
 * Applies the new size only when the slider is released. Otherwise the slider would move under the mouse, and the
 * window would jump between two sizes.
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
    // React's `onChange` fires during the drag; only the native event reports its end. A key press ends at once.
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
