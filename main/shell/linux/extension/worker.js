const { notifications, windows } = chrome;

notifications.onClicked.addListener((id) => console.log('clicked', id));
notifications.onClosed.addListener((id) => console.log('closed', id));

// Ubuntu's dock counts the notices beside the icon, also those of letters that were read meanwhile.
windows.onFocusChanged.addListener(async (window) => {
  if (window === windows.WINDOW_ID_NONE) return;
  for (const id of Object.keys(await notifications.getAll())) notifications.clear(id);
});

console.log('ready');
