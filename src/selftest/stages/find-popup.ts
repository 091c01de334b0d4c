import type { Stage } from '../selftest.ts';

interface Answer {
  summary: string;
  busy: string | null;
  rows: number;
  wrong: string[];
  right: boolean;
}

const ROUNDS = 20;

/** The popup answers what is typed, however fast and however often it is opened, and closes in every way. */
export const findPopup: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate(
      'search: the Find popup under stress',
      async (hand, rounds) => {
        const { sleep, until, find, all, text, press, type } = hand;
        const poll = <T>(check: () => T, tries = 100) => until(check, tries, 50);
        const popup = () => find('.dialog[aria-label="Find in Files"]');
        const field = () => find('.dialog .query input') as HTMLInputElement | null;
        const previewInput = () => find('.dialog .preview .monaco-editor textarea.inputarea');
        const escape = { code: 'Escape', key: 'Escape' };

        const open = () => {
          if (!popup()) press({ code: 'KeyF', key: 'f', primary: true, shift: true });
          return poll(field);
        };
        const closed = () => poll(() => !popup(), 60);
        async function answered(query: string): Promise<Answer> {
          let last: Answer = { summary: '', busy: null, rows: 0, wrong: [], right: false };
          await poll(() => {
            const summary = text(find('.dialog .summary'));
            const busy = find('.dialog .results')?.getAttribute('aria-busy') ?? null;
            const hits = all('.dialog .results mark').map((mark) => mark.textContent);
            const wrong = hits.filter((hit) => hit.toLowerCase() !== query.toLowerCase());
            const told = summary !== '' && !summary.startsWith('Searching');
            const right = busy !== null && busy !== 'true' && told && hits.length > 0 && wrong.length === 0;
            last = { summary, busy, rows: all('.dialog .row').length, wrong: wrong.slice(0, 3), right };
            return right;
          });
          return last;
        }
        const preview = () => {
          find('.dialog .row')?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }));
          return poll(previewInput, 60);
        };

        const ways: [string, () => unknown][] = [
          ['Esc in the field', () => press(escape, field()!)],
          [
            'Esc in the preview',
            async () => {
              const input = await preview();
              input?.focus();
              press(escape, input ?? field()!);
            },
          ],
          [
            'Esc with nothing focused',
            () => {
              (document.activeElement as HTMLElement | null)?.blur();
              press(escape, document.body);
            },
          ],
          [
            'a press outside',
            () =>
              popup()!
                .closest('.scrim')!
                .dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, cancelable: true })),
          ],
        ];
        const queries = ['greet', 'fixture', 'widescanner13', 'Hello'];

        const popupTrouble: string[] = [];
        let popupRounds = 0;
        async function round(at: number): Promise<string | null> {
          const input = await open();
          if (!input) return 'it did not open';
          const [first, second] = [queries[at % 4]!, queries[(at + 1) % 4]!];
          type(input, first);
          const one = await answered(first);
          if (!one.right) return `${first} was not answered: ${JSON.stringify(one)}`;
          if (!(await preview())) popupTrouble.push(`round ${at}: a row clicked was not previewed`);
          type(input, '');
          await sleep(30);
          type(input, second);
          const two = await answered(second);
          if (!two.right) return `after the field was cleared, ${second} was not answered: ${JSON.stringify(two)}`;
          const [name, close] = ways[at % 4]!;
          await close();
          return (await closed()) ? null : `${name} did not close it`;
        }
        for (; popupRounds < rounds; popupRounds++) {
          const trouble = await round(popupRounds);
          if (!trouble) continue;
          popupTrouble.push(`round ${popupRounds}: ${trouble}`);
          break;
        }

        let popupStorm: Answer | null = null;
        const stormed = await open();
        if (stormed) {
          let typed = '';
          for (let stroke = 0; stroke < 150; stroke++) {
            if (typed && Math.random() < 0.3) typed = typed.slice(0, -1);
            else typed += 'greetfixturewidescanHello'[(7 * stroke) % 25];
            type(stormed, typed);
            if (Math.random() < 0.4) await sleep(Math.random() * 60);
          }
          type(stormed, 'widescanner13');
          popupStorm = await answered('widescanner13');
        }

        const late = await open();
        if (late) {
          type(late, 'fixture');
          await answered('fixture');
          type(late, 'greet_caller');
          press({ code: 'Enter', key: 'Enter' }, late);
        }
        const popupEnterClosed = Boolean(await closed());
        const frontTab = () => all('.tab.active .name').map(text);
        const popupEnterTab = await poll(() => frontTab().find((name) => name === 'usage-site.rs'), 60);

        const last = await open();
        const scrim = popup()?.closest('.scrim');
        const region = scrim && getComputedStyle(scrim).getPropertyValue('-webkit-app-region');
        const popupTopIsScrim = Boolean(scrim) && document.elementFromPoint(innerWidth / 2, 4) === scrim;
        if (last) press(escape, last);
        await closed();
        return {
          popupRounds,
          popupTrouble,
          popupStorm,
          popupEnterClosed,
          popupEnterTab,
          popupScrimRegion: region ?? null,
          popupTopIsScrim,
          popupFlashed: document.body.innerText.includes('Search hit an error'),
        };
      },
      ROUNDS,
    );

    const trouble = seen.popupTrouble ?? [];
    for (const text of trouble) problems.push(`Find popup: ${text}`);
    problems.unless(
      trouble.length > 0 || seen.popupRounds === ROUNDS,
      `Find popup: only ${seen.popupRounds} of ${ROUNDS} rounds ran`,
    );
    problems.unless(
      seen.popupStorm?.right === true,
      `Find popup: after a typing storm the last query was not answered: ${JSON.stringify(seen.popupStorm)}`,
    );
    problems.unless(seen.popupEnterClosed, 'Find popup: Enter on a list still catching up did not go anywhere');
    problems.unless(
      seen.popupEnterTab === 'usage-site.rs',
      `Find popup: Enter went to ${seen.popupEnterTab}, not to the match for what was typed`,
    );
    problems.unless(
      seen.popupScrimRegion === 'no-drag' && seen.popupTopIsScrim,
      'Find popup: a press above it, over the toolbar, would drag the window instead of closing it',
    );
    problems.unless(seen.popupFlashed !== true, 'Find popup: it hit an error and had to be closed');
    return seen;
  },
};
