import type { Repository } from './repository.ts';

const settingNamed = (name: string) => String.raw`^http\.(.*\.)?${name}$`;

/**
 * The settings of the repository itself by which somebody else could pass for its server, and read what git sends. They
 * came with the folder, perhaps; the person's own are theirs to decide.
 */
export async function unverifiedBy(repository: Repository): Promise<string[]> {
  const asked = settingNamed('ssl(verify|cainfo|capath)');
  const parts = await repository.readList(['config', '--null', '--show-scope', '--get-regexp', asked], { none: /^$/ });
  const settings: string[] = [];
  for (let at = 0; at + 1 < parts.length; at += 2) {
    const [scope, entry] = [parts[at]!, parts[at + 1]!];
    // Without any value it means "true".
    const [key, value = 'true'] = entry.split('\n') as [string, string?];
    const isHarmless = /\.sslverify$/.test(key) && /^(true|yes|on|0*[1-9]\d*)$/i.test(value);
    if (/^(local|worktree)$/.test(scope) && !isHarmless) settings.push(`${key}=${value}`);
  }
  return settings;
}

/**
 * The same question in a shell, for a credential helper: git runs it in the repository that it is in, which may be a
 * submodule with settings of its own. It ends the helper without an answer. What is printed here holds no text that a
 * repository could choose but names, and these are one line each.
 */
export const ANSWER_ONLY_VERIFIED = `
ask() { git config --show-scope "$1" --get-regexp "$2" || test $? = 1 || echo unknown settings that cannot be read; }
set -f
IFS='
'
for setting in $(ask --type=bool '${settingNamed('sslverify')}'; ask --name-only '${settingNamed('sslca(info|path)')}'); do
  case $setting in
    system[[:blank:]]*|global[[:blank:]]*|command[[:blank:]]*|*' true') ;;
    *)
      where=$(git rev-parse --absolute-git-dir)
      echo "Your GitHub token was not sent: with \${setting#*[[:blank:]]} in $where a stranger could read it." >&2
      exit 0 ;;
  esac
done
`;
