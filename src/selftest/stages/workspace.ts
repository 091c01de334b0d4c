import type { Stage } from '../selftest.ts';

/** Opens the folder from the welcome screen and its first file, writes to it and puts it back, and looks at the surfaces. */
export const workspace: Stage = {
  needs: ['folder', 'clean'],
  async run(test) {
    const { evaluate, problems, folder } = test;
    const seen = await evaluate(
      'workspace',
      async ({ sleep, until, find, all, text }, folder) => {
        const project = find('.project-row');
        if (!project) return { error: 'no recent project row rendered' };
        project.click();
        await sleep(2_500);
        const tree = find('.stripe-button[title="Project"]');
        if (tree && tree.getAttribute('aria-pressed') !== 'true') {
          tree.click();
          await sleep(600);
        }
        const names = () => all('.tree-root .row .name').map(text);
        const rows = (await until(() => (names().length > 0 ? names() : null), 20, 300)) ?? [];

        // Folders start closed, so the first row that cannot be unfolded is a file at the top.
        const firstFile = all('.tree-root .row').find((row) => find('.twisty.empty', row));
        const frontTab = () => text(find('.tab.active .name'));
        // The section's own shell may be in front before the click.
        const before = frontTab();
        firstFile?.click();
        const opened = firstFile && (await until(() => (frontTab() !== before ? frontTab() : null), 20, 300));
        const drawn = () => text(find('.monaco-editor .view-lines'));
        const editorText = (await until(drawn, 60, 250)) ?? '';

        async function roundTrip(path: string): Promise<string> {
          const original = await tarvik.readFile(path);
          // Written back, a picture or half a file would be lost.
          if (original.error) return `read failed: ${original.error}`;
          if (original.media) return 'the file is not text';
          const stamped = `${original.content}\n<!-- tarvik smoke -->\n`;
          const saved = await tarvik.saveFile(path, stamped);
          if (!saved.ok) return `save failed: ${saved.error}`;
          const { content } = await tarvik.readFile(path);
          const restored = await tarvik.saveFile(path, original.content);
          if (!restored.ok) return `restore failed: ${restored.error}`;
          return content === stamped ? 'ok' : 'content mismatch';
        }

        const styleOf = (selector: string) => getComputedStyle(find(selector)!);
        const edgeOf = ({ borderTopWidth, borderTopStyle, borderTopColor }: CSSStyleDeclaration) => {
          const clear = borderTopColor === 'transparent' || /^rgba\(.*, 0\)$/.test(borderTopColor);
          const visible = parseFloat(borderTopWidth) > 0 && borderTopStyle !== 'none' && !clear;
          return visible ? `${borderTopWidth} ${borderTopColor}` : 'none';
        };
        const saveRoundTrip = opened ? await roundTrip(`${folder}/${opened}`) : 'skipped';
        const [toolWindow, pane] = [styleOf('.tool-window'), styleOf('.pane')];
        const lines = find('.monaco-editor .view-lines');
        return {
          workspaceName: find('.side-slot .workspace.current .head-name')?.textContent ?? null,
          treeRows: rows.length,
          treeSample: rows.slice(0, 6),
          firstFileName: firstFile ? text(firstFile) : null,
          openedFile: opened ?? null,
          editorMounted: Boolean(find('.monaco-editor')),
          editorTextLength: editorText.length,
          toolWindowTitle: find('.tw-title')?.textContent ?? null,
          stripeButtons: all('.stripe-button').map((button) => button.getAttribute('title')),
          saveRoundTrip,
          frameBg: styleOf('.workbench').backgroundColor,
          toolWindowBg: toolWindow.backgroundColor,
          toolWindowRadius: toolWindow.borderTopLeftRadius,
          toolWindowBorder: toolWindow.borderTopColor,
          toolWindowBorderWidth: toolWindow.borderTopWidth,
          editorSlotBg: pane.backgroundColor,
          editorSlotRadius: pane.borderTopLeftRadius,
          paneBorder: pane.borderTopColor,
          paneBorderWidth: pane.borderTopWidth,
          toolWindowEdge: edgeOf(toolWindow),
          paneEdge: edgeOf(pane),
          slotBorderWidth: styleOf('.editor-slot').borderTopWidth,
          editorFont: lines ? getComputedStyle(lines).fontFamily.split(',')[0]!.replaceAll('"', '') : null,
        };
      },
      folder!,
    );

    await test.shot('workspace');

    const { toolWindowBg, editorSlotBg, toolWindowEdge, paneEdge, saveRoundTrip } = seen;
    if (seen.error) problems.push(seen.error);
    problems.unless(seen.treeRows !== 0, 'the file tree rendered no entries');
    problems.unless(seen.editorMounted, 'the code editor did not mount');
    problems.unless((seen.editorTextLength ?? 0) >= 1, 'the editor rendered no text');
    if ('editorFont' in seen && seen.editorFont !== 'JetBrains Mono')
      problems.push(`editor font is "${seen.editorFont}", expected JetBrains Mono`);
    problems.unless(
      toolWindowBg === editorSlotBg,
      `tool window (${toolWindowBg}) and editor (${editorSlotBg}) should share one surface tone`,
    );
    problems.unless(seen.frameBg !== editorSlotBg, 'the frame must differ from the surfaces or rounding is invisible');
    for (const key of ['toolWindowRadius', 'editorSlotRadius'] as const)
      problems.unless(parseFloat(seen[key] ?? '0') > 0, `${key} is ${seen[key]}, expected a rounded corner`);
    problems.unless(
      toolWindowEdge === paneEdge,
      `the editor edge (${paneEdge}) differs from a tool window's (${toolWindowEdge}); every section carries the same one`,
    );
    problems.unless(
      !(parseFloat(seen.slotBorderWidth ?? '0') > 0),
      'the editor slot has a border of its own, which doubles the pane’s',
    );
    problems.unless(saveRoundTrip === 'ok', `save round-trip: ${saveRoundTrip}`);
    return seen;
  },
};
