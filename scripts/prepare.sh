# Installs what this machine lacks and builds what is stale. `start` and `test` begin with it.
set -euo pipefail
cd "${BASH_SOURCE[0]%/*}/.."

fail() { echo "$*" >&2; exit 1; }
as_root() { if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi; }

newer='A newer one comes from nodejs.org; Debian 12 and older bring too old a version.'
command -v node >/dev/null || fail "Tarvik needs Node.js 20.19 or newer. $newer"
version=$(node --version)
[[ $version =~ ^v([0-9]+)\.([0-9]+) ]] && ((BASH_REMATCH[1] * 1000 + BASH_REMATCH[2] >= 20019)) ||
  fail "Tarvik needs Node.js 20.19 or newer; this is $version. $newer"

# Each program with the package that brings it. `test` asks for a screen and a keyboard of its own too.
programs=(git:git ps:procps xclip:xclip xprop:x11-utils wmctrl:wmctrl ${TEST_PROGRAMS:-})
find_missing() {
  missing=() packages=()
  [[ $OSTYPE == linux* ]] || return 0
  for program in "${programs[@]}"; do
    command -v "${program%:*}" >/dev/null || { missing+=("${program%:*}") && packages+=("${program#*:}"); }
  done
  # The same as the window looks for.
  command -v chromium chromium-browser google-chrome google-chrome-stable >/dev/null ||
    { missing+=(chromium) && packages+=(chromium); }
}
# Some systems have it apart from Node.js. It is needed only where there are packages to install.
lacks_npm() { ! cmp -s package-lock.json node_modules/.installed && ! command -v npm >/dev/null; }

install() { as_root env DEBIAN_FRONTEND=noninteractive apt-get -o Acquire::Retries=3 install -y "$@"; }
install_missing() {
  command -v apt-get >/dev/null || return 0
  [ "$(id -u)" = 0 ] || command -v sudo >/dev/null || return 0
  local wanted=("${missing[@]}")
  ! lacks_npm || wanted=(npm "${wanted[@]}")
  echo "Installing ${wanted[*]}…"
  # Whoever refuses the password is asked once; one broken source of packages does not matter to the others.
  as_root true || return 0
  as_root env LC_ALL=C apt-get -o Acquire::Retries=3 update | tee out/.update || true
  # Without a network each of hundreds of packages would be tried in vain.
  grep -qE '^(Hit|Get):' out/.update || { is_offline=1; return 0; }
  # What it recommends are hundreds of packages that nobody needs here.
  ! lacks_npm || install --no-install-recommends npm || true
  [ ${#packages[@]} -gt 0 ] || return 0
  # Ubuntu has the same browser under another name; yet "show" finds this one there, for a game mentions it.
  [ -n "$(apt-cache madison chromium 2>/dev/null)" ] || packages=("${packages[@]/%chromium/chromium-browser}")
  install "${packages[@]}" && return
  # One that cannot be had keeps all of them from coming.
  for package in "${packages[@]}"; do install "$package" || true; done
}

mkdir -p out
find_missing
# Whoever could not install them, or did not want to, is not asked for a password at every start.
if lacks_npm || [[ ${#missing[@]} -gt 0 && (-n ${TEST_PROGRAMS:-} || $(cat out/.without 2>/dev/null) != "${missing[*]}") ]]; then
  install_missing
  find_missing
fi
! lacks_npm || fail 'Tarvik needs npm to fetch its packages. Install it as you install other programs (on Debian and Ubuntu: sudo apt install --no-install-recommends npm), and start again.'
[ ${#missing[@]} = 0 ] || [ -z "${TEST_PROGRAMS:-}" ] || fail "Please install: ${missing[*]}"

# Tells once when nothing arrives: npm goes on trying for minutes, and is silent.
tell_of_silence() {
  while touch out/.asked && sleep 20 >/dev/null 2>&1; do
    [ -n "$(find node_modules -name package.json -newer out/.asked -print 2>/dev/null | head -n 1)" ] || break
  done
  echo 'No package has arrived for 20 seconds. The first start needs the network; it goes on trying.' >&2
}
if ! cmp -s package-lock.json node_modules/.installed; then
  echo 'Installing packages…'
  tell_of_silence &
  # Once more, and aloud: a connection may fail for a moment.
  npm ci --silent || npm ci || { kill $! 2>/dev/null; fail 'The packages could not be installed: npm says why. Where it is the network, start again with one.'; }
  kill $! 2>/dev/null || true
  cp package-lock.json node_modules/.installed
fi

if [ ${#missing[@]} -gt 0 ]; then
  echo "Tarvik starts without ${missing[*]}. Install what you miss, and delete out/.without to be asked again." >&2
  # Whoever had no network is asked with one.
  [ -n "${is_offline:-}" ] || echo "${missing[*]}" >out/.without
fi
