#!/bin/bash
# Starts a browser that is a snap with real pipes instead of Playwright's sockets, as main/shell/linux/snap.ts does.
"${VELMORA_CHROMIUM:-/snap/bin/chromium}" "$@" 2> >(cat >&2) 3< <(cat <&3) 4> >(cat >&4)
# Playwright also waits for the end of the process that reads its messages.
kill 0
