#!/bin/sh
# Does what `npm start` does, for a click in the desktop's menu. npm may be missing there: version managers install it only
# for the terminal.
cd "$(dirname "$0")/.." || exit
# The program's own Node comes first. After a failed installation it is missing, and the system's installs it. Without "env" the
# shell would then go on with the system's, because it remembers where it has found a program.
PATH=$PWD/node_modules/.bin:$PATH
env node tools/prepare-from-menu.mjs &&
  exec env node --import ./tools/own-node.mjs --import ./tools/compiled-code.mjs tools/start.ts
