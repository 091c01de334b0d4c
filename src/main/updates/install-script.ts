import { LSREGISTER } from './mac.ts';

/**
 * Puts the new program in the place of the old one once that has ended. The folder that holds both is deleted only when one
 * of them stands in its place: it may be the only copy.
 */
export const INSTALL_SCRIPT = `#!/bin/sh
pid=$1 current=$2 next=$3 work=$4 reopen=$5
while kill -0 "$pid" 2>/dev/null; do sleep 0.2; done
echo "$(date) installing $next over $current"
if mv "$current" "$work/previous.app"; then
  if mv "$next" "$current"; then
    echo installed
    touch "$current"
    ${LSREGISTER} -f "$current" >/dev/null 2>&1
  else
    echo "could not move the new app in; restoring"
    mv "$work/previous.app" "$current"
  fi
else
  echo "could not move the old app aside; nothing changed"
fi
if [ ! -e "$current" ]; then
  echo "the old app is $work/previous.app, the new one $next: move one of them to $current"
  exit 1
fi
[ "$reopen" = 1 ] && open "$current"
rm -rf "$work"
`;
