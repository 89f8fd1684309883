import { type BrowserWindow, Menu, type MenuItemConstructorOptions } from 'electron';

/** Offers the usual context menu for text that can be edited or copied. */
export function offerTextMenu(window: BrowserWindow): void {
  const { webContents: contents } = window;
  contents.on('context-menu', (_, { isEditable, selectionText, dictionarySuggestions, editFlags }) => {
    if (!isEditable && selectionText === '') return;
    const corrections = dictionarySuggestions.map((word) => ({
      label: word,
      click: () => contents.replaceMisspelling(word),
    }));
    const template: MenuItemConstructorOptions[] = [
      ...corrections,
      ...(corrections.length > 0 ? [{ type: 'separator' as const }] : []),
      { role: 'cut', label: 'Вырезать', enabled: editFlags.canCut, visible: isEditable },
      { role: 'copy', label: 'Копировать', enabled: editFlags.canCopy },
      { role: 'paste', label: 'Вставить', enabled: editFlags.canPaste, visible: isEditable },
      { role: 'selectAll', label: 'Выделить всё', enabled: editFlags.canSelectAll },
    ];
    Menu.buildFromTemplate(template).popup({ window });
  });
}
