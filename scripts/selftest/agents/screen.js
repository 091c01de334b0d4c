/** The screen of a coding agent: messages, what it is busy with, its questions, its subagents, and a row to type into. */
import { randomBytes } from 'node:crypto';

const KEYS = /\x1b\[200~([^]*?)\x1b\[201~|\x1b\r|\x1b[[O]([AB])|\x1b(?!\[2)|[\r\x03\x7f]|[^\x1b\r\x03\x7f]+/g;
const PASTE_BEGINS = '\x1b[200~';
const rule = () => '─'.repeat(process.stdout.columns || 80);

/** @param files what it reads and writes, as ClaudeFiles; `look` holds the signs and lines by which it is known */
export function play(files, look) {
  const { faults } = files;
  const said = [];
  const subagents = [];
  let { lostEnters = 0, interrupts = 0 } = faults;
  let input = '';
  let waiting = '';
  let busy = null;
  let question = null;
  /** In the list of agents: the entry under the pointer, and the subagent whose work is on screen. */
  let pointed = null;
  let viewed = null;
  let drawing = null;
  /** It asks nothing more of what it begins with. */
  let hasBegun = false;

  const under = (id) => subagents.filter((subagent) => subagent.parent === id && !subagent.finished);
  const pathOf = (id) => (id ? [...pathOf(subagents.find((subagent) => subagent.id === id)?.parent), id] : []);
  /** The entries as drawn: of nested ones only those on the way to the one on screen. */
  const entries = (id = null, depth = 0) => [
    ...(id ? [] : [{ id: null, depth }]),
    ...under(id).flatMap((subagent) => [
      { ...subagent, depth },
      ...(pathOf(viewed).includes(subagent.id) ? entries(subagent.id, depth + 1) : []),
    ]),
  ];

  function draw() {
    const rows = [...look.head, `  ${files.cwd ?? process.cwd()}`, ''];
    const shown = subagents.find(({ id }) => id === viewed);
    if (shown) rows.push(`${look.bullet} Working on: ${shown.description}`, '');
    else for (const row of said.slice(-8)) rows.push(row, '');
    if (busy) {
      const seconds = Math.round((Date.now() - busy) / 1000);
      rows.push(look.working(seconds), '');
    }
    if (question) rows.push(...drawQuestion(question, look));
    else {
      const footer = !hasBegun ? '  ? for shortcuts' : busy || said.length ? look.footer : look.ready;
      const edge = look.edge ?? rule();
      rows.push(edge, `${look.pointer} ${input.replaceAll('\n', '\n  ')}`, edge, footer);
      if (subagents.some(({ finished }) => !finished)) rows.push('', ...entries().map(drawEntry));
    }
    const height = process.stdout.rows || 24;
    process.stdout.write(`\x1b[2J\x1b[H${rows.join('\n').split('\n').slice(-height).join('\r\n')}`);
  }

  function drawEntry({ id, depth, type, description, started }, index) {
    const pointer = index === pointed ? '❯ ' : '  ';
    const circle = id === viewed ? look.bullet : '◯';
    if (!id) return `${pointer}${circle} main`;
    const folded = under(id).length;
    const name = `${type}${folded ? ` (+${folded})` : ''}  ${description}`;
    const seconds = Math.round((Date.now() - started) / 1000);
    return `${pointer}${'  '.repeat(depth)}${circle} ${name}  ${seconds}s · 2 tool uses`;
  }

  const ask = (text, choices, numbered, then) => {
    question = { text, choices, numbered, then, selected: 0 };
  };

  let answer = 'I am on it.';
  const say = (text) => {
    answer = text;
    said.push(`${look.bullet} ${text}`);
  };

  function take(text) {
    files.hear({ took: text });
    said.push(`${look.pointer} ${text.replaceAll('\n', '\n  ')}`);
    const [, verb, rest = ''] = /^(\w+) ?([^]*)$/.exec(text) ?? [];
    const asked = /^(.*?\?) (.+)$/.exec(rest);
    if ((verb === 'ask' || verb === 'pick') && asked) {
      ask(asked[1], asked[2].split(' / '), verb === 'ask', (choice) => say(`You chose ${choice}`));
    } else if (verb === 'work') {
      busy = Date.now();
      const ticks = setInterval(draw, 500);
      setTimeout(
        () => {
          clearInterval(ticks);
          busy = null;
          say('Done');
          draw();
        },
        Number(rest) * 1000,
      );
    } else if (verb === 'delegate') {
      const [kinds, description] = rest.split(': ');
      const [outer, inner] = kinds.split(' > ');
      const parent = inner ? subagents.findLast(({ type }) => type === outer)?.id : null;
      const id = randomBytes(4).toString('hex');
      const subagent = { id, type: inner ?? outer, description, parent: parent ?? null, started: Date.now() };
      subagents.push(subagent);
      files.noteSubagent(subagent);
    } else if (verb === 'finish') {
      for (const subagent of subagents) files.noteSubagent(Object.assign(subagent, { finished: true }));
      pointed = viewed = null;
    } else {
      say(`You said: ${text.replaceAll('\n', ' ')}`);
    }
    files.note(text, answer);
  }

  function press(key, pasted) {
    if (key === '\x03') return end();
    if (key === '\x1b') files.hear({ stopped: true });
    const step = { A: -1, B: 1 }[/^\x1b[[O]([AB])$/.exec(key)?.[1]] ?? (question && look.steps?.[key]) ?? 0;
    if (question) {
      const { choices, selected, then } = question;
      // As the real one does: a digit chooses at once.
      const chosen = key === '\r' ? selected : question.numbered ? Number(key) - 1 : -1;
      if (step && !faults.stuck) question.selected = Math.min(Math.max(selected + step, 0), choices.length - 1);
      if (choices[chosen] === undefined) return;
      question = null;
      files.hear({ chose: choices[chosen] });
      then(choices[chosen]);
    } else if (step) {
      const count = entries().length;
      if (count > 1) pointed = pointed === null ? 0 : Math.min(Math.max(pointed + step, 0), count - 1);
    } else if (key === '\x1b\r') {
      input += '\n';
    } else if (key === '\x1b') {
      pointed = null;
    } else if (key === '\r') {
      if (pointed !== null) {
        viewed = entries()[pointed].id;
        pointed = entries().findIndex(({ id }) => id === viewed);
      } else if (lostEnters > 0) lostEnters--;
      else if (input.trim()) {
        const text = input;
        input = '';
        take(text);
      }
    } else if (key === '\x7f') {
      input = input.slice(0, -1);
    } else {
      input += pasted ?? key;
      if (!interrupts) return;
      setTimeout(() => {
        ask('A new version is there. Install it?', ['Install', 'Later'], true, () => {});
        draw();
      }, interrupts);
      interrupts = 0;
    }
  }

  function end() {
    process.stdout.write('\r\n');
    void files.leave();
  }

  // Its terminal may close before it has ended.
  for (const stream of [process.stdin, process.stdout]) stream.on('error', () => void files.leave());
  process.stdin.setRawMode?.(true);
  process.stdin.setEncoding('utf8');
  process.stdin.on('data', (typed) => {
    files.hear({ typed });
    waiting += typed;
    const open = waiting.lastIndexOf(PASTE_BEGINS);
    // The rest of a long paste is still on its way.
    if (open >= 0 && !waiting.includes('\x1b[201~', open)) return;
    for (const [key, pasted] of waiting.matchAll(KEYS)) press(key, pasted);
    waiting = '';
    // As the real one: what came together is drawn together.
    drawing ??= setTimeout(() => {
      drawing = null;
      draw();
    }, 10);
  });
  process.stdin.on('end', end);
  process.stdout.on('resize', draw);
  process.on('SIGHUP', end);

  setTimeout(() => {
    files.begin();
    const { text, choices, numbered, agrees, after } = look.trust;
    const begin = (choice = agrees) => {
      if (choice !== agrees) return end();
      hasBegun = true;
      draw();
    };
    const askFirst = () => {
      ask(text, choices, numbered, begin);
      draw();
    };
    if (!faults.trust) return begin();
    if (after) draw();
    setTimeout(askFirst, after);
  }, faults.slow ?? 0);
}

/** What it is about stands over the question, a line for each part between bars. */
function drawQuestion({ text, choices, numbered, selected }, { pointer, way }) {
  const rows = choices.map((choice, index) => {
    const label = numbered ? `${index + 1}. ${choice}` : choice;
    return ` ${index === selected ? pointer : ' '} ${label}`;
  });
  const lines = text.split(' | ');
  const about = lines.slice(0, -1).map((line, at) => (at === 0 ? ` ${line}` : `   ${line}`));
  return [rule(), ...about, ...(about.length ? [''] : []), ` ${lines.at(-1)}`, ...rows, '', way];
}
