/**
 * Plays Codex for tests, on the same screen and by the same words as ./claude.js; its home is CODEX_HOME or ~/.codex.
 * For chats it is a server: see app-server.js. Of what "play.json" can tell it does wrong, it knows `mute`, the
 * methods to which its server never answers, as in `["initialize"]`, `takes`, how long (ms) it is busy with one, as in
 * `{ "thread/resume": 500 }`, and `keeps: true`: its server is an older one, and keeps every conversation until it ends. On
 * its screen it knows `trust`.
 */
import { serve } from './app-server.js';
import { CodexFiles } from './codex-files.js';
import { play } from './screen.js';
import { manageCodexServers } from './servers.js';

const args = process.argv.slice(2);
const files = new CodexFiles();
files.hear({ args, cwd: process.cwd() });
// Settings may stand before everything else.
const [role, session] = args.filter((arg, at) => arg !== '-c' && args[at - 1] !== '-c');
if (role === 'mcp') manageCodexServers(args, files.home);
else if (role === 'app-server') await serve(files, args.join(' '));
else {
  const conversation = (role === 'resume' && files.find(session)) || files.create(process.cwd());
  if (!conversation.enter()) {
    console.log('This conversation is open in another app.');
    process.exit(1);
  }
  files.hear({ session: conversation.id });
  const ofTerminal = {
    faults: { trust: files.faults.trust },
    hear: (what) => files.hear(what),
    begin() {},
    leave() {
      conversation.leave();
      files.hear({ ended: conversation.id });
      process.exit();
    },
    note: (prompt, answer) => conversation.note(prompt, answer),
    noteSubagent() {},
  };
  play(ofTerminal, {
    head: ['>_ Codex', 'model: gpt-5-codex'],
    bullet: '•',
    pointer: '›',
    // Its row stands between colours, not lines.
    edge: '',
    working: (seconds) => `• Working (${seconds}s • esc to interrupt)`,
    footer: '  ? for shortcuts   98% context left',
    ready: '  gpt-5-codex default\n  ← for agents · ? for shortcuts',
    // It shows the row to type into first, and keeps what was typed there.
    trust: {
      text: 'Trust this folder?',
      choices: ['Trust and continue', 'Back to Agent Command Center'],
      numbered: true,
      agrees: 'Trust and continue',
      after: 200,
    },
    steps: { j: 1, k: -1 },
    way: '  Press enter to confirm or esc to cancel',
  });
}
