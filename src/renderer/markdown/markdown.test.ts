import { describe, expect, test } from 'vitest';
import { type MarkdownBlock, markdownBlocks, renderMarkdown } from './markdown.ts';

/** Of Node.js, which runs the tests. */
declare const process: { memoryUsage(): { heapUsed: number }; getBuiltinModule(name: string): any };

const lines = (...all: string[]) => all.join('\n');
const a = (url: string, text = url) => `<a data-href="${url}" title="${url}">${text}</a>`;

describe('renderMarkdown', () => {
  test.each<[what: string, source: string, html: string]>([
    [
      'headings',
      lines('# Title #', '## C#', '#tag', '#', '#######', '####### a'),
      lines('<h1>Title</h1>', '<h2>C</h2>', '<p>#tag</p>', '<h1></h1>', '<h6></h6>', '<p>####### a</p>'),
    ],
    ['a break below text', lines('text', '---', '* * *'), lines('<p>text</p>', '<hr>', '<hr>')],
    [
      'a break below a bar',
      lines('a | b', '---'),
      '<table><thead><tr><th>a</th><th>b</th></tr></thead><tbody></tbody></table>',
    ],
    ['lines stay lines', lines('one *a', 'b* two\r', '', 'three'), lines('<p>one *a<br>b* two</p>', '<p>three</p>')],
    ['raw HTML', '<b onclick="x">&amp;</b>', '<p>&lt;b onclick=&quot;x&quot;&gt;&amp;amp;&lt;/b&gt;</p>'],
    [
      'code',
      lines('````ts x', '  a < b', '```', '````', 'after'),
      lines('<pre data-language="ts"><code>  a &lt; b\n```</code></pre>', '<p>after</p>'),
    ],
    ['code that nothing closes', lines('~~~', '```', ''), '<pre><code>```\n</code></pre>'],
    [
      'quotes',
      lines('> a', 'b', '>', '> > c', '', 'd'),
      lines('<blockquote><p>a<br>b</p>', '<blockquote><p>c</p></blockquote></blockquote>', '<p>d</p>'),
    ],
    [
      'nested lists',
      lines('- a', '  1. b', '     c', '- d', 'e'),
      '<ul><li>a<ol><li>b<br>c</li></ol></li><li>d<br>e</li></ul>',
    ],
    ['loose by item', lines('- a', '', '- b', '', 'c'), lines('<ul><li><p>a</p></li><li>b</li></ul>', '<p>c</p>')],
    [
      'numbers',
      lines('text', '007. a', '1234567890. b'),
      lines('<p>text</p>', '<ol start="7"><li>a<br>1234567890. b</li></ol>'),
    ],
    ['two kinds of lists', lines('- a', '1) b', '2. c'), lines('<ul><li>a</li></ul>', '<ol><li>b</li><li>c</li></ol>')],
    [
      'tasks',
      lines('- [x] a', '- [ ] b', '- [x]'),
      '<ul><li class="task"><input type="checkbox" disabled checked> a</li><li class="task"><input type="checkbox" disabled> b</li><li>[x]</li></ul>',
    ],
    [
      'tables',
      lines('|a|b\\|c|', '|:-:|--:|', '|`x`|', '1|2|3', 'end'),
      lines(
        '<table><thead><tr><th style="text-align: center">a</th><th style="text-align: right">b|c</th></tr></thead><tbody><tr><td style="text-align: center"><code>x</code></td><td style="text-align: right"></td></tr><tr><td style="text-align: center">1</td><td style="text-align: right">2</td></tr></tbody></table>',
        '<p>end</p>',
      ),
    ],
    [
      'emphasis',
      '**a *b* c** ~~d~~ __e__ f_g_h * i * 2*3*4 ~k~',
      '<p><strong>a <em>b</em> c</strong> <del>d</del> <strong>e</strong> f_g_h * i * 2<em>3</em>4 ~k~</p>',
    ],
    ['marks around pieces', '*`a*` \\* **b***', '<p><em><code>a*</code> * <strong>b</strong></em></p>'],
    ['code spans', '``a`b`` ` c` `` `d`` `', '<p><code>a`b</code> <code> c</code> <code> `d</code> `</p>'],
    [
      'links',
      '[a *b*](https://x.y/a_b_c "title") [c](<mailto:d>) [e](./f) [g](javascript:1) [h]',
      `<p>${a('https://x.y/a_b_c', 'a <em>b</em>')} ${a('mailto:d', 'c')} e g [h]</p>`,
    ],
    [
      'brackets in links',
      '[a [b] \\]](http://c/(d)) ![e](http://f)',
      `<p>${a('http://c/(d)', 'a [b] ]')} ${a('http://f', 'e')}</p>`,
    ],
    [
      'a picture that leads elsewhere',
      '[![build](https://ci/a.svg)](https://ci)',
      `<p>${a('https://ci', 'build')}</p>`,
    ],
    [
      'addresses',
      '<HTTP://a> (https://b/c_d_e). xhttps://f https:// "http://g"',
      `<p>${a('HTTP://a')} (${a('https://b/c_d_e')}). xhttps://f https:// &quot;${a('http://g')}&quot;</p>`,
    ],
    [
      'addresses in HTML',
      '<a href="https://a/b"><img src="http://c"></a>',
      `<p>&lt;a href=&quot;${a('https://a/b')}&quot;&gt;&lt;img src=&quot;${a('http://c')}&quot;&gt;&lt;/a&gt;</p>`,
    ],
    ['a sign of its own', 'a \0' + '0\0 `b`', '<p>a \ufffd0\ufffd <code>b</code></p>'],
  ])('%s', (_, source, html) => {
    expect(renderMarkdown(source)).toBe(html);
  });

  test.each([
    ['10,000 quotes in each other', '>'.repeat(10_000)],
    ['10,000 lists in each other', '+ '.repeat(10_000)],
    ['10,000 links in each other', '['.repeat(10_000) + '](./a)'.repeat(10_000)],
    ['short rows below a wide head', `${'|a'.repeat(10_000)}\n|-|\n${'|\n'.repeat(10_000)}`],
  ])('%s stay a page that can be shown', (_, source) => {
    expect(renderMarkdown(source).length).toBeLessThan(1_000_000);
  });
});

describe('markdownBlocks', () => {
  /** The same texts each time, and again none like the one before. */
  function* numbers(seed: number): Generator<number, never> {
    for (;;) yield (seed = (seed * 48_271) % 2_147_483_647);
  }

  const pieces = [
    '- ',
    '-',
    '--',
    '\n',
    '\n\n',
    '  ',
    '> ',
    '```',
    '~~~js\n',
    '|',
    '|-|',
    '# ',
    '1. ',
    '*',
    '**',
    '[x] ',
    '`',
    'a',
    'b c',
    '\t',
    '\r\n',
  ];

  test('what it keeps of a text that grows, or is edited, is what a fresh look gives', () => {
    const random = numbers(7);
    const below = (count: number) => random.next().value % count;
    let kept = 0;
    for (let round = 0; round < 60; round++) {
      let text = '';
      let blocks: MarkdownBlock[] = [];
      const look = () => {
        const before = new Set(blocks);
        blocks = markdownBlocks(text, blocks);
        kept += blocks.filter((block) => before.has(block)).length;
        expect(blocks.map((block) => block.html).join('\n')).toBe(renderMarkdown(text));
        expect(blocks).toEqual(markdownBlocks(text));
        expect(new Set(blocks).size).toBe(blocks.length);
      };
      for (let step = 0; step < 40; step++) {
        for (const letter of pieces[below(pieces.length)]!) {
          text += letter;
          look();
        }
      }
      for (let step = 0; step < 10; step++) {
        const at = below(text.length);
        text = text.slice(0, at) + pieces[below(pieces.length)] + text.slice(at + below(4));
        look();
      }
    }
    expect(kept).toBeGreaterThan(4_000);
  });

  test('a text that grows is not kept at every length it had', () => {
    process.getBuiltinModule('v8').setFlagsFromString('--expose-gc');
    const collect = process.getBuiltinModule('vm').runInNewContext('gc');
    const used = () => (collect(), process.memoryUsage().heapUsed);
    const paragraph = (at: number) => `${at} ${'word '.repeat(200)}\n\n`;
    let text = '';
    let blocks: MarkdownBlock[] = [];
    const before = used();
    for (let at = 0; at < 400; at++) blocks = markdownBlocks((text += paragraph(at)), blocks);
    expect(blocks).toHaveLength(400);
    expect(used() - before).toBeLessThan(20 * text.length);
  });

  test('tells code that still grows from code that is finished', () => {
    const open = (source: string) => markdownBlocks(source).map((block) => block.isOpen);
    expect(open('```\na\n```\n\n- b\n  ```\n  c')).toEqual([false, true]);
    expect(open('- b\n  ```\n  c\n\nd')).toEqual([false, false]);
  });
});
