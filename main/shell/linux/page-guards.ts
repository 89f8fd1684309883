/**
 * Runs in every frame of the window, in a separate world that the page can't access and that works even where the
 * frame's own scripts are disabled. It stops the browser's own reactions, such as leaving the page, opening windows
 * and its many keyboard shortcuts. The page's own handlers run first.
 */
export function guardPage(mayReload: boolean) {
  const browserKeys = new Set('DFGHJKLMNOPRSTU'.split('').map((letter) => `Key${letter}`));
  const browserFunctionKeys = new Set(['F1', 'F3', 'F5', 'F6', 'F7', 'F12', 'BrowserBack', 'BrowserForward']);

  function isEditable(target: EventTarget | null) {
    return target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));
  }

  function isBrowserShortcut(event: KeyboardEvent) {
    const { code } = event;
    if (browserFunctionKeys.has(code)) return true;
    if (event.altKey && !event.ctrlKey) return ['ArrowLeft', 'ArrowRight', 'Home'].includes(code);
    if (!event.ctrlKey) return false;
    if (code === 'KeyU' && !event.shiftKey && isEditable(event.target)) return false; // Underlines.
    if (event.shiftKey && ['KeyI', 'KeyC', 'KeyB', 'KeyW', 'Delete'].includes(code)) return true;
    return (
      browserKeys.has(code) || /^(Digit|Numpad)\d$|^(Minus|Equal|NumpadAdd|NumpadSubtract|Tab)$/.test(code)
    );
  }

  /** Adds a listener that runs after all others, because it is registered during the capture phase. */
  function afterPage<Name extends keyof WindowEventMap>(
    name: Name,
    act: (event: WindowEventMap[Name]) => void,
  ) {
    window.addEventListener(name, () => window.addEventListener(name, act, { once: true }), true);
  }

  afterPage('keydown', (event) => {
    if (isBrowserShortcut(event)) event.preventDefault();
  });
  // With a target, a modifier key or the middle button, the browser would open the link in a new window.
  const keepLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    const isModified = event.button === 1 || event.ctrlKey || event.shiftKey || event.altKey;
    if (link && (link.target || isModified)) event.preventDefault();
  };
  afterPage('click', keepLink);
  afterPage('auxclick', keepLink);
  afterPage('contextmenu', (event) => {
    // The browser's context menu is useful only where text can be copied or pasted.
    if (!isEditable(event.target) && !window.getSelection()?.toString()) event.preventDefault();
  });
  for (const name of ['dragover', 'drop'] as const) {
    // The browser would open a dropped file or link in place of the page. Links may be dropped into text fields.
    afterPage(name, (event) => {
      const types = event.dataTransfer?.types ?? [];
      const isLink = types.includes('text/uri-list') && !isEditable(event.target);
      if (types.includes('Files') || isLink) event.preventDefault();
    });
  }
  window.addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false });

  const { navigation } = window as unknown as { navigation: EventTarget };
  navigation.addEventListener('navigate', (event) => {
    const { destination, navigationType } = event as Event & {
      destination: { sameDocument: boolean };
      navigationType: string;
    };
    if (destination.sameDocument || (mayReload && navigationType === 'reload')) return;
    event.preventDefault();
  });
}
