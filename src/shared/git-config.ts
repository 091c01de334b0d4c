/**
 * Configuration that an environment carries for git: GIT_CONFIG_COUNT and as many numbered pairs. Whoever adds a
 * pair has to number on from those already there, or it silently replaces them.
 */
type Variables = Record<string, string | undefined>;
export type ConfigPair = [key: string, value: string];

/** Variables of a git command that started us (a hook, an alias): they would aim every run at its repository. */
const FOREIGN = [
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'GIT_COMMON_DIR',
  'GIT_PREFIX',
  'GIT_OBJECT_DIRECTORY',
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_IMPLICIT_WORK_TREE',
  'GIT_INTERNAL_SUPER_PREFIX',
  'GIT_NAMESPACE',
  'GIT_GRAFT_FILE',
  'GIT_SHALLOW_FILE',
  'GIT_REPLACE_REF_BASE',
  'GIT_NO_REPLACE_OBJECTS',
  'GIT_LITERAL_PATHSPECS',
  'GIT_GLOB_PATHSPECS',
  'GIT_NOGLOB_PATHSPECS',
  'GIT_ICASE_PATHSPECS',
  'GIT_CONFIG',
];

/** Frees an environment from the repository that somebody else's git command works in. */
export function forgetRepository<V extends Variables>(environment: V): V {
  for (const name of FOREIGN) delete environment[name];
  return environment;
}

export function configPairs(environment: Variables): ConfigPair[] {
  const pairs: ConfigPair[] = [];
  const count = Number(environment['GIT_CONFIG_COUNT'] ?? 0);
  for (let index = 0; index < count; index++) {
    const key = environment[`GIT_CONFIG_KEY_${index}`];
    const value = environment[`GIT_CONFIG_VALUE_${index}`];
    if (key !== undefined && value !== undefined) pairs.push([key, value]);
  }
  return pairs;
}

export function configVariables(pairs: ConfigPair[]): Record<string, string> {
  const variables: Record<string, string> = { GIT_CONFIG_COUNT: String(pairs.length) };
  pairs.forEach(([key, value], index) => {
    variables[`GIT_CONFIG_KEY_${index}`] = key;
    variables[`GIT_CONFIG_VALUE_${index}`] = value;
  });
  return variables;
}

/** What keeps a repository's own settings from starting a program of its choice while git only looks. */
export const SAFE_CONFIG: ConfigPair[] = [
  ['core.fsmonitor', 'false'],
  ['log.showSignature', 'false'],
];
