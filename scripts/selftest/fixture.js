/** The folder and the profile that the self-test works on, made anew for every run. */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** A fifth more than the search ever answers, so that one word reaches its limit. */
const WIDE_MATCHES = 24_000;

const numbered = (count, line) => Array.from({ length: count }, (_, index) => line(index + 1)).join('\n') + '\n';
const greet = (greeting) => `function greet(name) {\n\treturn "${greeting}" + name;\n}\n`;
const conflict = (middle) => `first line\n${middle}\nlast line\n`;

const DIAGNOSTIC = `error[E0425]: cannot find value \`missing\` in this scope
 --> lib.rs:2:5
  |
2 |     missing
  |     ^^^^^^^ not found in this scope
`;

const LOGO =
  'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAACXBIWXMAAAPoAAAD6AG1e1JrAAAAEklEQVQImWN4EFb1IKyKAUIBADDmBsEpoJvCAAAAAElFTkSuQmCC';

const FILES = {
  'app.js': greet('Hello, '),
  'lib.rs': 'pub fn answer() -> i32 {\n    missing\n}\n',
  'usage-site.rs': 'fn greet_caller() {}\n',
  'hunks.txt': numbered(20, (line) => `line ${line}`),
  'notes.md': '# Notes\n\nThis fixture is made for every run.\n',
  'conflict.txt': conflict('as it began'),
  'logo.png': Buffer.from(LOGO, 'base64'),
  'package.json': JSON.stringify(
    { name: 'fixture', private: true, scripts: { build: 'true', check: 'node tools/check.cjs' } },
    null,
    2,
  ),
  'tools/check.cjs': `process.stdout.write(${JSON.stringify(DIAGNOSTIC)});\n`,
  'mobile/readme.txt': 'The phone side.\n',
  'haystack/wide.js': numbered(WIDE_MATCHES / 3, (line) => `// ${line} widescan`),
  'haystack/wide.json': `[\n${numbered(WIDE_MATCHES / 3 - 1, (line) => `"${line} widescan",`)}"widescan"\n]\n`,
  'haystack/wide.txt': numbered(WIDE_MATCHES / 3, (line) => `${line} widescan`) + 'widescanner13\n',
  'settings.gradle': "rootProject.name = 'fixture'\ninclude ':app'\n",
  'app/build.gradle': `plugins { id 'com.android.application' }

android {
    namespace 'com.example.fixture'
    compileSdk 34
    defaultConfig { applicationId 'com.example.fixture' }
    flavorDimensions 'tier'
    productFlavors {
        free { dimension 'tier' }
        paid { dimension 'tier' }
    }
}
`,
  'app/src/main/AndroidManifest.xml':
    '<manifest xmlns:android="http://schemas.android.com/apk/res/android">\n    <application />\n</manifest>\n',
};

export function write(folder, files) {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
}

/** A repository that stands in the middle of a merge, with one conflict and one file that nobody added. */
export function makeRepository(folder) {
  const git = (...args) => execFileSync('git', args, { cwd: folder, stdio: 'pipe' });
  const commit = (message, files) => {
    write(folder, files);
    git('add', '--all');
    git('commit', '--quiet', '--message', message);
  };
  const onBranch = (branch, message, files) => {
    git('checkout', '--quiet', '-b', branch);
    commit(message, files);
    git('checkout', '--quiet', 'main');
  };

  mkdirSync(folder, { recursive: true });
  git('init', '--quiet', '--initial-branch', 'main');
  git('config', 'user.name', 'Fixture');
  git('config', 'user.email', 'fixture@example.com');
  git('config', 'commit.gpgsign', 'false');
  commit('Initial commit', FILES);
  for (const branch of ['feat/login', 'feat/signup', 'fix/crash-on-open']) git('branch', branch);
  onBranch('feature', 'Feature wording', { 'conflict.txt': conflict('as the feature wants it') });
  onBranch('notes', 'Another greeting', { 'app.js': greet('Good day, ') });
  onBranch('unmerged', 'Work of its own', { 'unmerged.txt': 'Nobody has this yet.\n' });
  commit('More notes', { 'notes.md': FILES['notes.md'] + '\nAnd more of them.\n' });
  commit('Main wording', { 'conflict.txt': conflict('as main wants it') });
  try {
    git('merge', 'feature');
  } catch {
    // It stops at the conflict, as it should.
  }
  write(folder, { 'todo.txt': 'Write this down.\n' });
}

/** A profile as an older version left it. */
export function makeProfile(folder) {
  const old = { decryptAll: false, hosts: ['api.example.com'], rules: [] };
  write(join(folder, 'glimmet'), {
    'settings.json': JSON.stringify({ projects: { '/smoke/old-project': old } }, null, '\t'),
    'tarvik-glimmet.crt': '-----BEGIN CERTIFICATE-----\nb2xk\n-----END CERTIFICATE-----\n',
  });
}

/** Programs that play coding agents, found by the shells of a home; `agents/claude.js` tells how they are driven. */
export function makePrograms(folder, home) {
  for (const name of ['claude', 'codex']) {
    const script = join(import.meta.dirname, 'agents', `${name}.js`);
    write(folder, { [name]: `#!/bin/sh\nexec ${quote(process.execPath)} ${quote(script)} "$@"\n` });
    chmodSync(join(folder, name), 0o755);
  }
  // A login shell begins with the search path of the system.
  write(home, { '.profile': `PATH=${quote(folder)}:"$PATH"\n` });
}

const quote = (word) => `'${word.replaceAll("'", "'\\''")}'`;
