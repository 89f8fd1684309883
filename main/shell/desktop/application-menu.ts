import { app, Menu, type MenuItemConstructorOptions } from 'electron';

const separator: MenuItemConstructorOptions = { type: 'separator' };

/** Shows the standard menus of macOS. The system provides their entries by role. */
export function showApplicationMenu(): void {
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([
      {
        label: app.name,
        submenu: [
          { role: 'about', label: `О программе ${app.name}` },
          separator,
          { role: 'services', label: 'Службы' },
          separator,
          { role: 'hide', label: `Скрыть ${app.name}` },
          { role: 'hideOthers', label: 'Скрыть остальные' },
          { role: 'unhide', label: 'Показать все' },
          separator,
          { role: 'quit', label: `Завершить ${app.name}` },
        ],
      },
      { label: 'Файл', submenu: [{ role: 'close', label: 'Закрыть окно' }] },
      {
        label: 'Правка',
        submenu: [
          { role: 'undo', label: 'Отменить' },
          { role: 'redo', label: 'Повторить' },
          separator,
          { role: 'cut', label: 'Вырезать' },
          { role: 'copy', label: 'Скопировать' },
          { role: 'paste', label: 'Вставить' },
          { role: 'pasteAndMatchStyle', label: 'Вставить и согласовать стиль' },
          { role: 'delete', label: 'Удалить' },
          { role: 'selectAll', label: 'Выбрать все' },
        ],
      },
      {
        role: 'window',
        label: 'Окно',
        submenu: [
          { role: 'minimize', label: 'Убрать в Dock' },
          { role: 'zoom', label: 'Изменить масштаб' },
          separator,
          { role: 'front', label: 'Все окна — на передний план' },
        ],
      },
    ]),
  );
}
