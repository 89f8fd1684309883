// Does nothing by itself: the window sends it what to do when the zoom changes.
console.log('ready');
