/** Folders that package managers, builds and editors fill, and can fill again: nobody keeps work of their own there. */
export const FILLED_FOLDERS: ReadonlySet<string> = new Set(
  [
    'node_modules bower_components .pnpm-store .yarn .npm Pods Carthage vendor .bundle .dart_tool .pub-cache .terraform',
    'build .build dist out target bin obj DerivedData .gradle .kotlin .cxx .externalNativeBuild .output',
    '.next .nuxt .svelte-kit .angular .turbo .parcel-cache .vite .cache coverage .nyc_output storybook-static',
    '__pycache__ .venv venv .tox .nox .eggs .mypy_cache .pytest_cache .ruff_cache .ipynb_checkpoints',
    '.idea .vs .fleet .svn .hg .git',
  ].flatMap((names) => names.split(' ')),
);
