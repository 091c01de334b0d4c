/** The messages of several commits, newest first, as one. A list that an earlier squash has made goes on. */
export function squashMessage(messages: readonly string[]): string {
  const [newest = '', ...others] = messages;
  const [title = '', body] = parts(newest);
  const items = others.map(asItem).join('\n');
  const joint = /^(- |\s)/.test(body.split('\n').at(-1)!) ? '\n' : '\n\n';
  const list = [body, items].filter(Boolean).join(joint);
  return [title, list].filter(Boolean).join('\n\n');
}

function parts(message: string): [title: string, body: string] {
  const [title = ''] = message.split('\n');
  return [title, message.slice(title.length).trim()];
}

function asItem(message: string): string {
  const [title, body] = parts(message);
  const lines = body.split('\n').filter((line) => line.trim() !== '');
  return [`- ${title}`, ...lines.map((line) => (/^(- |\s)/.test(line) ? line : `  ${line}`))].join('\n');
}
