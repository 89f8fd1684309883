#!/bin/bash
# Playwright's pipes are sockets, which no snap can inherit. This connects the browser through real pipes.
exec 5< <(exec cat <&3)
reader=$!
"${VELMORA_CHROMIUM:-/snap/bin/chromium}" "$@" 2> >(exec cat >&2) 3<&5 4> >(exec cat >&4)
# The browser has ended, but this process still waits for Playwright's messages, and Playwright for its end.
kill $reader
