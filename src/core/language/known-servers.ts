/** The language servers that are looked for, by the name of their program. */
type KnownServer = {
  /** What people call it, and what `TARVIK_LSP_PROGRAM` names. */
  name: string;
  languages: readonly string[];
  program: string;
  args: readonly string[];
  /** What one types to get it; left out where it comes with something larger. */
  install?: string;
};

export const KNOWN_SERVERS: readonly KnownServer[] = [
  {
    name: 'typescript-language-server',
    languages: ['typescript', 'javascript'],
    program: 'typescript-language-server',
    args: ['--stdio'],
    // Their newest versions do not work together.
    install: 'npm install --global typescript-language-server@5 typescript@6',
  },
  { name: 'sourcekit-lsp', languages: ['swift', 'objective-c'], program: 'sourcekit-lsp', args: [] },
  {
    name: 'pyright',
    languages: ['python'],
    program: 'pyright-langserver',
    args: ['--stdio'],
    install: 'npm install --global pyright',
  },
  {
    name: 'gopls',
    languages: ['go'],
    program: 'gopls',
    args: [],
    install: 'go install golang.org/x/tools/gopls@latest',
  },
  {
    name: 'rust-analyzer',
    languages: ['rust'],
    program: 'rust-analyzer',
    args: [],
    install: 'rustup component add rust-analyzer',
  },
  { name: 'clangd', languages: ['c', 'cpp'], program: 'clangd', args: [] },
];
