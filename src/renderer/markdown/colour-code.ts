import { colouredLines, languageCalled } from '../editor/coloured-code.ts';

/** Of more than that the colours would come late, and nobody reads it here. */
const LONGEST = 100_000;

/** Gives the code below `root` that names its language the editor's colours; what nobody knows stays as it is. */
export async function colourCode(code: HTMLElement): Promise<void> {
  const text = code.textContent!;
  const name = code.parentElement!.dataset.language;
  if (name === undefined || text.length > LONGEST) return;
  const language = await languageCalled(name);
  if (language === null) return;
  const lines = await colouredLines(text, language);
  const drawn = lines.map((pieces) =>
    pieces.map(([text, colour]) =>
      Object.assign(document.createElement('span'), { className: colour, textContent: text }),
    ),
  );
  code.replaceChildren(...drawn.flatMap((line, index) => (index === 0 ? line : ['\n', ...line])));
}
