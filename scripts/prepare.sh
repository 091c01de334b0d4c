# Installs what this machine lacks and builds what is stale. `start` and `test` begin with it.
set -euo pipefail
cd "${BASH_SOURCE[0]%/*}/.."

fail() { echo "$*" >&2; exit 1; }
as_root() { if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi; }

command -v node >/dev/null || fail 'Tarvik needs Node.js 20.19 or newer.'
version=$(node --version)
[[ $version =~ ^v([0-9]+)\.([0-9]+) ]] && ((BASH_REMATCH[1] * 1000 + BASH_REMATCH[2] >= 20019)) ||
  fail "Tarvik needs Node.js 20.19 or newer; this is $version."

# Each program with the package that brings it. `test` asks for a screen and a keyboard of its own too.
programs=(git:git ps:procps xclip:xclip xprop:x11-utils wmctrl:wmctrl ${TEST_PROGRAMS:-})
missing=()
if [[ $OSTYPE == linux* ]]; then
  for program in "${programs[@]}"; do
    command -v "${program%:*}" >/dev/null || missing+=("${program#*:}")
  done
  command -v chromium >/dev/null || command -v chromium-browser >/dev/null || command -v google-chrome >/dev/null || missing+=(chromium)
fi
install_missing() {
  command -v apt-get >/dev/null || return 1
  [ "$(id -u)" = 0 ] || command -v sudo >/dev/null || return 1
  echo "Installing ${missing[*]}…"
  as_root apt-get -o Acquire::Retries=3 update -qq || return 1
  # Ubuntu has the same browser under another name.
  apt-cache show chromium >/dev/null 2>&1 || missing=("${missing[@]/%chromium/chromium-browser}")
  as_root env DEBIAN_FRONTEND=noninteractive apt-get -o Acquire::Retries=3 install -y -qq "${missing[@]}" >/dev/null
}

if [ ${#missing[@]} -gt 0 ]; then
  without=${missing[*]}
  # Whoever could not install them, or did not want to, is not asked for a password at every start.
  if [ "$(cat out/.without 2>/dev/null)" = "$without" ] && [ -z "${TEST_PROGRAMS:-}" ] || ! install_missing; then
    [ -z "${TEST_PROGRAMS:-}" ] || fail "Please install: $without"
    echo "Tarvik starts without $without. Install what you miss, and delete out/.without to be asked again." >&2
    mkdir -p out && echo "$without" >out/.without
    # Without a browser of its own it prints an address that any other can open.
    [[ $without != *chromium* ]] || unset DISPLAY WAYLAND_DISPLAY
  fi
fi

if ! cmp -s package-lock.json node_modules/.installed; then
  echo 'Installing packages…'
  # Once more, and aloud: a connection may fail for a moment.
  npm ci --silent || npm ci
  cp package-lock.json node_modules/.installed
fi
