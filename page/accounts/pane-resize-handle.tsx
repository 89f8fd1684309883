export type PaneResizeHandleProps = {
  pane: 'rail' | 'folders' | 'messages';
  /** The id of the pane element. */
  controls: string;
};

export function PaneResizeHandle(_props: PaneResizeHandleProps) {
  return null;
}
