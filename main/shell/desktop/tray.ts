import { Menu, Tray as SystemTray } from 'electron';
import type { Tray, TrayOptions } from '../desktop-shell.ts';

export function createTray({ icon, tooltip, onClick, menu }: TrayOptions): Tray {
  const tray = new SystemTray(icon);
  tray.setToolTip(tooltip);
  tray.on('click', onClick);
  tray.setContextMenu(
    Menu.buildFromTemplate(
      menu.map((item) =>
        item === 'separator' ? { type: 'separator' } : { label: item.label, click: () => item.onClick() },
      ),
    ),
  );
  return {
    async remove() {
      if (!tray.isDestroyed()) tray.destroy();
    },
  };
}
