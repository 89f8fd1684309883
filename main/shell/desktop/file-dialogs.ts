/*
 * Turns the shell's open and save requests into Electron's dialogs. Each call builds its options,
 * asks for the current window and then picks the overload with or without a parent.
 */
import { type BaseWindow, dialog, type OpenDialogOptions, type SaveDialogOptions } from 'electron';
import type { FileDialogs } from '../desktop-shell.ts';

/** Shows the system's file dialogs, attached to the window if there is one. */
export function createFileDialogs(window: () => BaseWindow | undefined): FileDialogs {
  return {
    async open({ title, filters = [], multiple = false, directory = false }) {
      const options: OpenDialogOptions = {
        title,
        // macOS shows no title there.
        message: title,
        filters,
        properties: [
          ...(directory ? (['openDirectory', 'createDirectory'] as const) : (['openFile'] as const)),
          ...(multiple ? ['multiSelections' as const] : []),
        ],
      };
      // Asked on each call, because the window may open or close after the dialogs were created.
      const parent = window();
      const { filePaths } = await (parent
        ? dialog.showOpenDialog(parent, options)
        : dialog.showOpenDialog(options));
      // Empty after a cancel, so callers get a list either way, unlike `save`, which gives
      // undefined.
      return filePaths;
    },
    async save({ title, defaultName, filters = [] }) {
      const options: SaveDialogOptions = { title, defaultPath: defaultName, filters };
      const parent = window();
      const { canceled, filePath } = await (parent
        ? dialog.showSaveDialog(parent, options)
        : dialog.showSaveDialog(options));
      return canceled ? undefined : filePath;
    },
  };
}
