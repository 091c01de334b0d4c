/**
 * What a played agent does in a chat stands in the message, one order a line; orders joined by " & " are done at the
 * same time:
 *
 *     say Some **text**          streams it, word by word; "\n" begins a line
 *     hold One half | the other  streams the first half; the other once a file "go" is in the chat's folder
 *     stream 20000               so many words, 2,000 a second
 *     think                      reasons, and says nothing of it
 *     run make test | All well   a step with that output; `fail make | No rule` one that went wrong
 *     ask rm -r out | Gone       the same, if the person allows it
 *     steps 500                  so many of them at once
 *     write notes.txt 30000      asks to write a file of so many characters, and writes what it is then told to
 *     refuse Out of credit       ends the turn with that error
 *     crash Out of memory        ends with code 1 and that on its standard error; `die` is killed
 *     silent                     says nothing until it is stopped; `deaf` hears neither that nor its own end
 *
 * "Please write a file" writes smoke.txt. Any other message is answered with "Stand-in reply to" and its text.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

export const stopped = (signal) =>
  new Promise((_, reject) => signal.addEventListener('abort', () => reject(new Error('Stopped')), { once: true }));

/**
 * @param agent speaks the agent's own language: `answer()` begins a text, of which it takes each `piece` and its `end`;
 * `run`, `write` and `think` do what the orders say, `orders` are those that only it knows
 * @param signal the person stops the turn
 */
export async function obey(text, agent, signal) {
  const pause = (ms) => sleep(ms, null, { signal });

  async function say(text, rest = '', perSecond = 200) {
    const answer = agent.answer();
    for (const part of [text, rest]) {
      if (part === rest && rest) while (!existsSync(join(agent.folder, 'go'))) await pause(20);
      const words = part.match(/\s*\S+\s*$|\s*\S+/g) ?? [];
      const began = Date.now();
      for (let at = 0; at < words.length; await pause(5)) {
        const due = 1 + Math.floor(((Date.now() - began) * perSecond) / 1000);
        for (; at < words.length && at < due; at++) answer.piece(words[at]);
      }
    }
    answer.end(text + rest);
  }

  async function write(name, length) {
    const { isAllowed, output } = await agent.write(
      name,
      'A line of this file.\n'.repeat(length / 21 + 1).slice(0, length),
    );
    await say(isAllowed ? `Wrote ${name}.` : `Did not write ${name}: ${output}`);
  }

  function beDeaf() {
    agent.isDeaf = true;
    process.on('SIGTERM', () => {});
    setInterval(() => {}, 1_000);
    return stopped(signal);
  }

  const wordOf = (_, at) => `word${at}${at % 60 === 59 ? '.\n\n' : ' '}`;
  const orders = [
    [/^say (.+)$/, (text) => say(text.replaceAll('\\n', '\n'))],
    [/^hold (.+?)\|(.+)$/, say],
    [/^stream (\d+)$/, (count) => say(Array.from({ length: count }, wordOf).join(''), '', 2_000)],
    [/^think$/, () => agent.think()],
    [/^run (.+?)(?: \| (.+))?$/, (command, output) => agent.run(command, { output })],
    [/^fail (.+?)(?: \| (.+))?$/, (command, output) => agent.run(command, { output, error: true })],
    [/^ask (.+?)(?: \| (.+))?$/, (command, output) => agent.run(command, { output, asks: true })],
    [
      /^steps (\d+)$/,
      (count) => Promise.all(Array.from({ length: count }, (_, at) => agent.run(`step ${at + 1}`, { output: 'done' }))),
    ],
    [/^write (\S+) (\d+)$/, (name, length) => write(name, Number(length))],
    [/^Please write a file$/, () => write('smoke.txt', 100)],
    [/^refuse (.+)$/, (why) => Promise.reject(new Error(why))],
    [/^crash (.+)$/, (why) => (console.error(`Something went wrong:\n${why}`), process.exit(1))],
    [/^die$/, () => (process.kill(process.pid, 'SIGKILL'), stopped(signal))],
    [/^silent$/, () => stopped(signal)],
    [/^deaf$/, beDeaf],
    ...agent.orders(say),
  ];
  const orderIn = (text) => {
    const order = orders.find(([pattern]) => pattern.test(text));
    return order && (() => order[1](...order[0].exec(text).slice(1)));
  };
  const rows = text.split('\n').map((row) => row.split(' & ').map(orderIn));
  if (rows.flat().every(Boolean)) for (const row of rows) await Promise.all(row.map((order) => order()));
  else await say(`Stand-in reply to ${text}`);
}
