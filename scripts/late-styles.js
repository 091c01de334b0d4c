/** In the head, style sheets hold back all of the window; in the body only what comes after them. */
export const lateStyles = () => ({
  name: 'late-styles',
  transformIndexHtml: {
    order: 'post',
    handler(html, { filename }) {
      const sheets = filename.endsWith('/index.html') ? (html.match(/ *<link rel="stylesheet".*\n/g) ?? []) : [];
      return sheets.reduce((text, sheet) => text.replace(sheet, ''), html).replace(/<body>\n/, `$&${sheets.join('')}`);
    },
  },
});
