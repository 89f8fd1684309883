// Does nothing by itself: the window sends it what to do when the zoom changes or a notice is shown.
console.log('ready');
