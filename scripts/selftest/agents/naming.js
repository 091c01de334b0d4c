/** Asked for a branch name with a form for the answer: refuses what begins with "smoke-fail", and names all else alike. */
import { text } from 'node:stream/consumers';

export async function nameWorktree() {
  const prompt = await text(process.stdin);
  const [, work = ''] = /<<<\n([^]*)\n>>>/.exec(prompt) ?? [];
  const answer = work.startsWith('smoke-fail')
    ? { is_error: true, result: 'Stand-in refused.' }
    : { structured_output: { branch: 'smoke/retry-the-login', name: 'Stand-in name' } };
  process.stdout.write(JSON.stringify(answer));
}
