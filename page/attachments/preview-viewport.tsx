import type { ReactNode, Ref } from 'react';

/** The scrolling area of a preview. It takes the focus, so that the arrow keys scroll it. */
export function PreviewViewport({ ref, children }: { ref: Ref<HTMLElement>; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard
    <section ref={ref} className="preview-viewport" aria-label="Содержимое файла" tabIndex={0}>
      {children}
    </section>
  );
}
