/**
 * Plays Claude Code for tests: a real program in a real pseudo-terminal, with the real one's files.
 *
 * `makePrograms(folder, home)` (../fixture.js) puts it on the PATH. A test drives it as a person does, by typing:
 *
 *     ask Run this command? Yes / No     a numbered question, answered with the arrow keys and Enter; lines that stand
 *                                        over it end in " | ", as in "ask Bash command | rm -r out | Go on? Yes / No"
 *     pick Which one? First / Second     one without numbers
 *     work 5                             is busy for five seconds
 *     delegate reviewer: Check the file  starts a subagent; `delegate reviewer > helper: …` one below it
 *     finish                             ends all subagents
 *     anything else                      is answered at once
 *
 * In a chat it takes other orders: see chat.js.
 *
 * What it should do wrong stands in "play.json" in its home (CLAUDE_CONFIG_DIR, else ~/.claude), read at each start:
 * `trust: true` asks about the folder before it takes anything, `lostEnters: 1` takes no notice of so many Enters,
 * `interrupts: 100` asks something so many milliseconds after the first text typed, `stuck: true` keeps its pointer
 * where it is, `slow: 800` draws nothing for so long, `mute: true` says nothing of its models and servers,
 * `lingers: 1500` takes so long to end, and says something last.
 *
 * It notes every call with its conversation, every byte typed, every message it took, every choice, and its end in
 * "heard.jsonl" there. A file "move" with two lines, the folder it was started in and another one, takes it to the
 * second.
 */
import { chat } from './chat.js';
import { ClaudeFiles } from './claude-files.js';
import { nameWorktree } from './naming.js';
import { play } from './screen.js';
import { manageClaudeServers } from './servers.js';

/** Other ways to be called: by the argument that tells them, what then plays the part with all arguments. */
const roles = { '--json-schema': nameWorktree, '--input-format': chat, mcp: manageClaudeServers };

const args = process.argv.slice(2);
const files = new ClaudeFiles(args);
files.hear({ args, cwd: process.cwd(), session: files.session });
const role = args.find((arg) => arg in roles);
if (role) await roles[role](args, files);
else
  play(files, {
    head: [' ▐▛███▜▌   Claude Code', '▝▜█████▛▘  Opus 4.6'],
    bullet: process.platform === 'darwin' ? '⏺' : '●',
    pointer: '❯',
    working: (seconds) => `✻ Working… (${seconds}s · ↓ 1.2k tokens · esc to interrupt)`,
    footer: '  ⏵⏵ accept edits on (shift+tab to cycle)',
    ready: '  ? for shortcuts',
    trust: {
      text: 'Is this a project you created or one you trust?',
      choices: ['No, exit', 'Yes, I trust this folder'],
      agrees: 'Yes, I trust this folder',
    },
    way: ' Esc to cancel · Tab to amend',
  });
