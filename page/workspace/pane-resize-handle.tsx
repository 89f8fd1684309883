/*
 * Draws the separator with which the user resizes a pane. It holds no state: widths, limits and
 * the pointer and key handlers come from PaneResizingContext, and the fixed minimum and label from
 * PANE_WIDTHS.
 */
import { useContext } from 'react';
import { PANE_WIDTHS, type PaneName } from './pane-layout.ts';
import { PaneResizingContext } from './pane-resizing.ts';

type Props = {
  pane: PaneName;
  controls: string;
};

/** The draggable edge of a pane. Hidden while the pane doesn't stand beside the others. */
export function PaneResizeHandle({ pane, controls }: Props) {
  const resizing = useContext(PaneResizingContext);
  // Without a provider there is no context value, and the handle is left out as well.
  if (!resizing?.shown[pane].visible) return null;
  const { width } = resizing.shown[pane];
  const dragged = resizing.draggedPane === pane;
  // During a drag of this pane the announced maximum comes from the settled layout, at other times
  // from the one shown.
  return (
    <div
      role="separator"
      tabIndex={0}
      className="pane-handle"
      title="Потяните, чтобы изменить ширину"
      aria-label={PANE_WIDTHS[pane].label}
      aria-orientation="vertical"
      aria-controls={controls}
      aria-valuemin={PANE_WIDTHS[pane].min}
      aria-valuemax={dragged ? resizing.settled[pane].max : resizing.shown[pane].max}
      aria-valuenow={width}
      aria-valuetext={`${width} пикселей`}
      data-dragging={dragged || undefined}
      {...resizing.handlers(pane)}
    />
  );
}
