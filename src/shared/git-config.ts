/**
 * Configuration that an environment carries for git: GIT_CONFIG_COUNT and as many numbered pairs. Whoever adds a
 * pair has to number on from those already there, or it silently replaces them.
 */
type Variables = Record<string, string | undefined>;
export type ConfigPair = [key: string, value: string];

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

/** What keeps a repository's own settings from starting a program of its choice during a plain status read. */
export const SAFE_CONFIG: ConfigPair[] = [['core.fsmonitor', 'false']];

/** Variables that make the safe settings hold for one run, behind whatever `environment` carries already. */
export function safeGitConfig(environment: Variables): Record<string, string> {
  return configVariables([...configPairs(environment), ...SAFE_CONFIG]);
}
