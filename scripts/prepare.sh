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
find_missing() {
  missing=()
  [[ $OSTYPE == linux* ]] || return 0
  for program in "${programs[@]}"; do
    command -v "${program%:*}" >/dev/null || missing+=("${program#*:}")
  done
  # The same as the window looks for.
  command -v chromium chromium-browser google-chrome google-chrome-stable >/dev/null || missing+=(chromium)
}
install() { as_root env DEBIAN_FRONTEND=noninteractive apt-get -o Acquire::Retries=3 install -y -qq "$@" >/dev/null; }
install_missing() {
  command -v apt-get >/dev/null || return 0
  [ "$(id -u)" = 0 ] || command -v sudo >/dev/null || return 0
  echo "Installing ${missing[*]}…"
  # Whoever refuses the password is asked once; one broken source of packages does not matter to the others.
  as_root true || return 0
  as_root apt-get -o Acquire::Retries=3 update -qq || true
  # Ubuntu has the same browser under another name; yet "show" finds this one there, for a game mentions it.
  [ -n "$(apt-cache madison chromium 2>/dev/null)" ] || missing=("${missing[@]/%chromium/chromium-browser}")
  install "${missing[@]}" 2>/dev/null && return
  # One that cannot be had keeps all of them from coming.
  for package in "${missing[@]}"; do install "$package" || true; done
}

find_missing
# Whoever could not install them, or did not want to, is not asked for a password at every start.
if [ ${#missing[@]} -gt 0 ] && [[ -n ${TEST_PROGRAMS:-} || $(cat out/.without 2>/dev/null) != "${missing[*]}" ]]; then
  install_missing
  find_missing
fi
if [ ${#missing[@]} -gt 0 ]; then
  [ -z "${TEST_PROGRAMS:-}" ] || fail "Please install: ${missing[*]}"
  echo "Tarvik starts without ${missing[*]}. Install what you miss, and delete out/.without to be asked again." >&2
  mkdir -p out && echo "${missing[*]}" >out/.without
fi

if ! cmp -s package-lock.json node_modules/.installed; then
  echo 'Installing packages…'
  # Once more, and aloud: a connection may fail for a moment.
  npm ci --silent || npm ci
  cp package-lock.json node_modules/.installed
fi
