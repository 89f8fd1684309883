import { ipcRenderer } from 'electron';

// Grows into the page's way to the main process.
ipcRenderer.send('velmora:preload');
