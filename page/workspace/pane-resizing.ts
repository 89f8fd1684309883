import {
  createContext,
  type KeyboardEvent,
  type PointerEvent,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import {
  clampPaneWidth,
  computePaneLayout,
  measureWorkspaceWidth,
  PANE_WIDTHS,
  type PaneLayout,
  type PaneName,
  readSavedWidths,
  storePaneWidth,
} from './pane-layout.ts';

const PANE_KEY_STEP = 8;

type PaneDrag = { pane: PaneName; pointerId: number; startX: number; startWidth: number; width: number };

type PaneResizing = {
  /** The current widths, including the one that is being dragged. */
  shown: PaneLayout;
  /** The widths without the one that is being dragged: they limit how far it can go. */
  settled: PaneLayout;
  draggedPane: PaneName | undefined;
  handlers: (pane: PaneName) => {
    onPointerDown: (event: PointerEvent<HTMLElement>) => void;
    onPointerMove: (event: PointerEvent<HTMLElement>) => void;
    onPointerUp: () => void;
    onLostPointerCapture: () => void;
    onKeyDown: (event: KeyboardEvent<HTMLElement>) => void;
  };
};

export const PaneResizingContext = createContext<PaneResizing | undefined>(undefined);

export function usePaneResizing(): PaneResizing {
  const [workspaceWidth, setWorkspaceWidth] = useState(measureWorkspaceWidth);
  const [saved, setSaved] = useState(readSavedWidths);
  const [preview, setPreview] = useState<{ pane: PaneName; width: number }>();
  // Pointer events arrive faster than renders, so the drag is kept in a ref.
  const drag = useRef<PaneDrag>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: ending a drag reads nothing that changes
  useEffect(() => {
    // The observer reports the width after each layout. Measuring it earlier would force another layout of the page.
    const observer = new ResizeObserver(() => {
      const width = measureWorkspaceWidth();
      setWorkspaceWidth(width);
      if (drag.current && !computePaneLayout(width, {})[drag.current.pane].visible) endDrag();
    });
    observer.observe(document.body);
    return () => observer.disconnect();
  }, []);

  function endDrag() {
    drag.current = undefined;
    setPreview(undefined);
  }

  const settled = useMemo(() => computePaneLayout(workspaceWidth, saved), [workspaceWidth, saved]);
  const shown = useMemo(
    () =>
      preview ? computePaneLayout(workspaceWidth, { ...saved, [preview.pane]: preview.width }) : settled,
    [workspaceWidth, saved, preview, settled],
  );

  function save(pane: PaneName, width: number) {
    setSaved((known) => ({ ...known, [pane]: width }));
    storePaneWidth(pane, width);
  }

  const handlers: PaneResizing['handlers'] = (pane) => ({
    onPointerDown(event) {
      if (event.button !== 0 || !event.isPrimary || drag.current) return;
      event.preventDefault();
      event.currentTarget.focus();
      event.currentTarget.setPointerCapture(event.pointerId);
      const { width } = shown[pane];
      drag.current = { pane, pointerId: event.pointerId, startX: event.clientX, startWidth: width, width };
      setPreview({ pane, width });
    },
    onPointerMove({ pointerId, clientX, currentTarget }) {
      const current = drag.current;
      if (current?.pane !== pane || current.pointerId !== pointerId) return;
      const moved = (clientX - current.startX) / (currentTarget.currentCSSZoom ?? 1);
      current.width = clampPaneWidth(pane, current.startWidth + moved, settled[pane].max);
      setPreview({ pane, width: current.width });
    },
    onPointerUp() {
      const current = drag.current;
      if (current?.pane !== pane) return;
      if (settled[pane].visible && current.width !== current.startWidth) save(pane, current.width);
      endDrag();
    },
    // This event also follows every normal release, when the drag has already ended.
    onLostPointerCapture() {
      if (drag.current?.pane === pane) endDrag();
    },
    onKeyDown(event) {
      const { width, max } = settled[pane];
      const targets: Record<string, number> = {
        ArrowLeft: width - PANE_KEY_STEP,
        ArrowRight: width + PANE_KEY_STEP,
        Home: PANE_WIDTHS[pane].min,
        End: max,
      };
      const target = targets[event.key];
      if (target === undefined || drag.current) return;
      event.preventDefault();
      const next = clampPaneWidth(pane, target, max);
      if (next !== width) save(pane, next);
    },
  });

  // A new object at every render would make React go through every row of the list.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the handlers read nothing else that changes
  return useMemo(
    () => ({ shown, settled, draggedPane: preview?.pane, handlers }),
    [shown, settled, preview?.pane],
  );
}
