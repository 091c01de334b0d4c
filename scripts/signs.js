/**
 * Shows the real Codex every sign there is, in a command that it asks about, and reads from its screen how many cells it
 * gives each:
 *
 *     npm run signs -- [CODEX]
 *
 * What it saw is written to src/shared/codex-widths.ts, by which our terminals count. Then the same screens are drawn
 * in one of ours, and each letter beside a sign has to be there.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import pty from '@lydell/node-pty';
import xterm from '@xterm/headless';
import { format, resolveConfig } from 'prettier';
import { runnerImport } from 'vite';

const codex = process.argv[2] ?? 'codex';
const record = 'src/shared/codex-widths.ts';
const COLUMNS = 800;
const ROWS = 1000;
/** So many rows a question needs beside the command. */
const OTHER_ROWS = 60;
const IN_A_ROW = 40;
/** Behind a wide sign Codex tells the terminal the column in which it goes on. */
const WIDE = '漢';
const PLACE = new RegExp(`${WIDE}\\x1b\\[(\\d+);(\\d+)H`, 'g');

const home = mkdtempSync(join(tmpdir(), 'tarvik-signs-'));
process.on('exit', () => rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }));
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));

/** Codex's screen from the moment in which it asks whether it may run the command. */
async function questionAbout(command) {
  const answer = async (request, response) => {
    let body = '';
    for await (const part of request) body += part;
    response.setHeader('content-type', 'text/event-stream');
    const send = (event) => response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
    send({ type: 'response.created', response: { id: 'r' } });
    const args = JSON.stringify({ cmd: command, sandbox_permissions: 'require_escalated', justification: 'Signs' });
    // It also has a title made up, without tools.
    const item = body.includes('"exec_command"')
      ? { type: 'function_call', call_id: 'c', name: 'exec_command', arguments: args }
      : { type: 'message', role: 'assistant', id: 'm', content: [{ type: 'output_text', text: 'Signs' }] };
    send({ type: 'response.output_item.done', output_index: 0, item });
    const usage = { input_tokens: 1, output_tokens: 1, total_tokens: 2 };
    send({ type: 'response.completed', response: { id: 'r', usage } });
    response.end();
  };
  const model = createServer((request, response) => void answer(request, response).catch(() => response.destroy()));
  await new Promise((resolve) => model.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${model.address().port}`;
  const settings = mkdtempSync(join(home, 'codex-'));
  const project = join(settings, 'project');
  mkdirSync(project);
  writeFileSync(
    join(settings, 'config.toml'),
    `model = "played"
model_provider = "played"
check_for_update_on_startup = false
[model_providers.played]
name = "Played"
base_url = "${address}"
wire_api = "responses"
[projects."${project}"]
trust_level = "trusted"
`,
  );
  const size = { cols: COLUMNS, rows: ROWS };
  const terminal = new xterm.Terminal({ ...size, allowProposedApi: true });
  // With a setting of its own it works apart from the server that it would leave behind for all others.
  const options = ['-c', 'thread_unload_delay_secs=0', '--ask-for-approval', 'on-request'];
  const program = pty.spawn(codex, [...options, 'Show the signs'], {
    ...size,
    cwd: project,
    // Whatever it wants from elsewhere ends at the model's door.
    env: { PATH: process.env.PATH, HOME: settings, CODEX_HOME: settings, TERM: 'xterm-256color', HTTPS_PROXY: address },
  });
  terminal.onData((text) => program.write(text));
  let screen = '';
  try {
    return await new Promise((resolve, reject) => {
      const late = setTimeout(() => reject(new Error(`Codex does not ask:\n${screen.slice(-2000)}`)), 60_000);
      program.onExit(() => reject(new Error(`Codex has ended:\n${screen.slice(-2000)}`)));
      program.onData((text) => {
        screen += text;
        // It asks the terminal what it can do, once.
        if (screen.length < 20_000) terminal.write(text);
        const question = screen.indexOf('Would you like to run');
        if (question < 0 || !screen.includes('\x1b[?2026l', question)) return;
        clearTimeout(late);
        resolve(screen.slice(screen.lastIndexOf('\x1b[?2026h', question)));
      });
    });
  } finally {
    program.kill();
    model.close();
    model.closeAllConnections();
  }
}

/** The cells of each text, and all screens that showed them. */
async function shown(texts) {
  const cells = [];
  const screens = [];
  for (let from = 0; from < texts.length; from += IN_A_ROW * (ROWS - OTHER_ROWS)) {
    const part = texts.slice(from, from + IN_A_ROW * (ROWS - OTHER_ROWS));
    const lines = [];
    for (let at = 0; at < part.length; at += IN_A_ROW) lines.push(part.slice(at, at + IN_A_ROW));
    const command = lines.map((line) => `z${line.map((text) => `${text}${WIDE}z`).join('')}`);
    const screen = await questionAbout(`: '\n${command.join('\n')}\n'`);
    const places = [...screen.matchAll(PLACE)].map(([, row, column]) => [Number(row), Number(column)]);
    const firstRow = places[0][0];
    for (const [at, line] of lines.entries()) {
      const columns = places.flatMap(([row, column]) => (row === firstRow + at ? [column] : []));
      if (columns.length !== line.length) throw new Error(`Not all is shown of ${command[at]}`);
      // The command stands in the third column.
      columns.forEach((column, index) => cells.push(column - 2 - (index ? columns[index - 1] + 1 : 4)));
    }
    screens.push({ screen, lines: command, firstRow });
  }
  return { cells, screens };
}

/** One that is alone, one behind a letter and one before one. */
const around = (sign) => ` ${sign} a${sign} ${sign}b `;
const TONE = '\u{1f3fd}';
const ROCKET = '\u{1f680}';

const signs = [];
for (let at = 0xa0; at < 0xe1000; at = at === 0x3ffff ? 0xe0000 : at + 1) {
  const sign = String.fromCodePoint(at);
  // Nobody else gives those of private use a width, and the wide one is the measure.
  if (!/[\p{Cc}\p{Cs}\p{Co}]/u.test(sign) && sign !== WIDE) signs.push(sign);
}
console.log(`${signs.length} signs, in Unicode ${process.versions.unicode}`);

const measured = new Map();
const { cells, screens } = await shown(signs.map(around));
for (const [at, sign] of signs.entries()) {
  const width = (cells[at] - 6) / 3;
  if (!Number.isInteger(width)) console.log(`${named(sign)} takes other room beside a letter`);
  measured.set(sign, width);
}
const drawn = signs.filter(
  (sign) => measured.get(sign) > 0 && /\P{Cn}/u.test(sign) && !/\p{Unified_Ideograph}/u.test(sign),
);
/** Those whose width changes with what stands beside them. */
async function changed(text, isChanged) {
  const beside = await shown(drawn.map(text));
  screens.push(...beside.screens);
  return drawn.filter((sign, at) => isChanged(beside.cells[at], measured.get(sign)));
}
const widened = await changed(
  (sign) => `${sign}\ufe0f`,
  (now, alone) => now > alone,
);
const narrowed = await changed(
  (sign) => `${sign}\ufe0e`,
  (now, alone) => now < alone,
);
const toned = await changed(
  (sign) => sign + TONE,
  (now, alone) => now < alone + 2,
);
const linked = await changed(
  (sign) => `${sign}\u200d${ROCKET}`,
  (now, alone) => now < alone + 2,
);
const linkedAsPictures = await changed(
  (sign) => `${sign}\ufe0f\u200d${ROCKET}`,
  (now) => now === 2,
);

/** One or two of each kind, in every order. */
const KINDS = [...'a1❤⌚👍🏽🇩é字ක가\u1100\u1160\u0301\u0995\u09be\u0d4e\u0600\u200d\ufe0f\ufe0e\u20e3\u{16d63}\u{16d67}'];
const beside = (texts) => texts.flatMap((text) => KINDS.map((sign) => text + sign));
screens.push(...(await shown(beside(beside(KINDS)).map((text) => ` ${text}b `))).screens);

const isNone = (sign) => measured.get(sign) === 0;
const sets = {
  none: signs.filter(isNone),
  two: [WIDE, ...signs.filter((sign) => measured.get(sign) > 1)],
  pictures: linked,
  varying: ['#', '*', ...'0123456789', ...new Set([...widened, ...narrowed, ...linkedAsPictures])],
  toned,
  oneInShells: oneInShells(signs.filter((sign) => isNone(sign) || measured.get(sign) > 1)),
};

/** Shells count as the C library does. */
function oneInShells(signs) {
  const folder = mkdtempSync(join(home, 'signs-'));
  const names = signs.map((sign) => sign.codePointAt(0).toString(16));
  names.forEach((name, at) => writeFileSync(join(folder, name), `${signs[at]}\n`));
  const found = [];
  for (let from = 0; from < names.length; from += 10_000) {
    const lines = execFileSync('wc', ['--max-line-length', ...names.slice(from, from + 10_000)], {
      cwd: folder,
      encoding: 'utf8',
      env: { PATH: process.env.PATH, LC_ALL: 'C.UTF-8' },
    });
    for (const [, width, name] of lines.matchAll(/^ *(\d+) ([0-9a-f]+)$/gm)) if (width === '1') found.push(name);
  }
  return found.map((name) => String.fromCodePoint(parseInt(name, 16)));
}

function named(sign) {
  return `U+${sign.codePointAt(0).toString(16).toUpperCase()}`;
}

function rangesOf(signs) {
  const ranges = [];
  for (const at of signs.map((sign) => sign.codePointAt(0)).sort((a, b) => a - b)) {
    if (ranges.at(-1)?.[1] === at - 1) ranges.at(-1)[1] = at;
    else ranges.push([at, at]);
  }
  const text = ranges.map(([first, last]) =>
    (first === last ? [first] : [first, last]).map((at) => at.toString(16)).join('-'),
  );
  return text.join(' ').replace(/(.{1,112})(?: |$)/g, '\n    $1');
}
const version = execFileSync(codex, ['--version'], { encoding: 'utf8' }).trim().split(' ').at(-1);
const text = `/** Written by \`npm run signs\`: how Codex ${version} counts cells. Ranges of code points; all others take one. */
export const MEASURED = {${Object.entries(sets)
  .map(([name, signs]) => `${name}: \`${rangesOf(signs)}\`,`)
  .join('\n')}
};
`;
const written = await format(text, { ...(await resolveConfig(record)), parser: 'typescript' });
const news = written !== readFileSync(record, 'utf8');
if (news) writeFileSync(record, written);
console.log(news ? `${record} has changed` : `Codex ${version} counts as ${record} says`);

const { module } = await runnerImport(resolve('src/shared/character-widths.ts'));
let hidden = 0;
let gaps = 0;
for (const { screen, lines, firstRow } of screens) {
  const terminal = new xterm.Terminal({ cols: COLUMNS, rows: ROWS, allowProposedApi: true, logLevel: 'off' });
  module.useModernWidths(terminal);
  await new Promise((drawn) => terminal.write(`\x1b]7501;app=codex\x07${screen}`, drawn));
  for (const [at, line] of lines.entries()) {
    const row = terminal.buffer.active.getLine(firstRow - 1 + at).translateToString(true);
    const letters = (text) => text.replace(/[^ab1z漢]/g, '');
    const isWhole = letters(row) === letters(line);
    if (!isWhole)
      console.log(`Letters are hidden: ${JSON.stringify(line)}\n             they are: ${JSON.stringify(row)}`);
    hidden += Number(!isWhole);
    gaps += line.split(`${WIDE}z`).length - row.split(`${WIDE}z`).length;
  }
  terminal.dispose();
}
console.log(`${hidden} rows with hidden letters, ${gaps} gaps behind a sign`);
process.exit(hidden ? 1 : 0);
