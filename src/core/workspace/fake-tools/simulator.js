#!/usr/bin/env node
/**
 * Streams the screen of a simulator as its program does. What it is told and how it was started goes to the file that
 * SIMULATOR_NOTES names; a file of that name with ".fails" behind it makes it give up with these words.
 */
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';

const notes = process.env.SIMULATOR_NOTES;
const send = (type, body = Buffer.alloc(0)) => {
  const head = Buffer.alloc(5);
  head.write(type);
  head.writeUInt32BE(body.length, 1);
  process.stdout.write(Buffer.concat([head, body]));
};

appendFileSync(notes, `started ${process.argv.slice(2).join(' ')}\n`);
if (existsSync(`${notes}.fails`)) {
  send('E', readFileSync(`${notes}.fails`));
  process.exit(1);
}
const stream = readFileSync(join(import.meta.dirname, 'screen.h264'));
const second = stream.indexOf(Buffer.from([0, 0, 1, 0x41]));
send('S');
send('V', stream.subarray(0, second));
createInterface(process.stdin)
  .on('line', (line) => {
    appendFileSync(notes, `${line}\n`);
    const { t, text } = JSON.parse(line);
    if (t === 'resume' || t === 'keyframe') send('V', stream.subarray(0, second));
    if (text === 'crash') process.exit(1);
  })
  .on('close', () => process.exit());
