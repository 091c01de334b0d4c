import { join } from 'node:path';
import type { BuildVariant, DetectedProject } from '../../shared/workspace.ts';
import { type BuiltApp, builtApps } from './built-apps.ts';
import { type GradleAnswers, isShortFor, type Place } from './gradle-answers.ts';
import { androidModules, type GradleModule, pluginFolders } from './gradle-project.ts';
import { bodyOf, namedBlocks, quoted, textOf } from './gradle-script.ts';

/** Two flavours in each of thirty dimensions would be more than fit into memory. */
const MOST_WAYS = 1_000;

type Named = { name: string; body: string };

/**
 * What a project's Android modules can be built as, read from the build scripts: Gradle itself takes a minute. What it
 * has said and built counts for more.
 */
export async function androidVariants(project: DetectedProject, answers: GradleAnswers): Promise<BuildVariant[]> {
  const root = project.rootPath;
  const [modules, plugins] = await Promise.all([androidModules(root), pluginFolders(root)]);
  answers.notePlugins(root, plugins);
  const applications = modules.filter((module) => module.kind === 'application');
  const libraries = modules.filter((module) => module.kind === 'library');
  const built = await Promise.all(applications.map(({ directory }) => builtApps(join(root, directory))));
  return [...applications, ...libraries].flatMap((module, at) =>
    variantsOf(project, module, modules.length === 1).flatMap((variant) =>
      told(variant, { root, module: module.path }, built[at] ?? [], answers),
    ),
  );
}

/** The variants that one of a script is in truth, where a plugin adds flavours to it. */
function told(variant: BuildVariant, place: Place, built: BuiltApp[], answers: GradleAnswers): BuildVariant[] {
  const { name, buildType = '', metadata } = variant;
  const left = built.map((app) => app.variantName);
  const answer = answers.of(place, name) ?? (left.includes(name) ? undefined : answers.elsewhere(place, name));
  const others = left.filter((each) => isShortFor(name, each) && !answers.isGone(place, each));
  const names = [...new Set([...(answer?.names ?? []), ...(left.includes(name) ? [] : others)])];
  if (names.length === 0) return [variant];
  const withId = (known: BuildVariant): BuildVariant => {
    // Without the flavour's own part the id of the script may be that of another app.
    const applicationId = built.find((app) => app.variantName === known.name)?.applicationId;
    return { ...known, metadata: { ...known.metadata, applicationId } };
  };
  const known = names.sort().map((each) => {
    const flavor = each.slice(0, -buildType.length);
    const id = variant.id.slice(0, -name.length) + each;
    return withId({ ...variant, id, name: each, flavor, metadata: { ...metadata, variantName: each } });
  });
  // There may be more: Gradle tells them when it is asked for the short name.
  return answer?.complete ? known : [...known, withId(answer ? { ...variant, ambiguous: true } : variant)];
}

function variantsOf(project: DetectedProject, module: GradleModule, isOnly: boolean): BuildVariant[] {
  const { path, directory, kind, script } = module;
  const android = bodyOf(script, 'android');
  const defaults = bodyOf(android, 'defaultConfig');
  const id = textOf(defaults, 'applicationId') ?? textOf(android, 'namespace');
  return flavourings(android).flatMap((flavours) =>
    buildTypes(android).map((type): BuildVariant => {
      const flavor = camelCase(flavours.map((each) => each.name));
      const name = camelCase([...flavours.map((each) => each.name), type.name]);
      const own = flavours.map((each) => textOf(each.body, 'applicationId')).find((text) => text !== undefined);
      const suffixes = [...flavours, type].map((each) => textOf(each.body, 'applicationIdSuffix') ?? '');
      // One that the script works out is not known.
      const isPlain = ![defaults, ...flavours.map((each) => each.body), type.body].some(hasWorkedOutId);
      const applicationId = [own ?? id, ...suffixes.map((suffix) => suffix.replace(/^\.?(?=.)/, '.'))].join('');
      return {
        id: `${project.id}${path}:${name}`,
        name,
        providerId: 'android',
        runnable: kind === 'application',
        module: path.slice(1) || project.name,
        buildType: type.name,
        ...(flavor && { flavor }),
        metadata: {
          projectRoot: project.rootPath,
          variantName: name,
          moduleDirectory: directory,
          ...(!isOnly && { modulePath: path }),
          ...(kind === 'application' && (own ?? id) && isPlain && { applicationId }),
        },
      };
    }),
  );
}

const hasWorkedOutId = (body: string) =>
  ['applicationId', 'applicationIdSuffix'].some(
    (name) => new RegExp(`\\b${name}\\b`).test(body) && textOf(body, name) === undefined,
  );

/** Debug comes first: it is what one runs all day. */
function buildTypes(android: string): Named[] {
  const declared = namedBlocks(bodyOf(android, 'buildTypes'));
  const standard = ['debug', 'release'].map((name) => ({ name, body: '' }));
  const types = [...declared, ...standard.filter(({ name }) => !declared.some((type) => type.name === name))];
  return types.sort((a, b) => Number(b.name === 'debug') - Number(a.name === 'debug'));
}

/** Every way to take one flavour of each dimension; without flavours there is one way, with none. */
function flavourings(android: string): Named[][] {
  const flavours = namedBlocks(bodyOf(android, 'productFlavors'));
  const calls = android.matchAll(/flavorDimensions\b([^\n(]*(?:\([^)]*\)?|[^\n]*))/g);
  const named = [...calls].flatMap((call) => quoted(call[1]!));
  const dimensions = named.length ? named : [''];
  const groups = dimensions.map((dimension) =>
    flavours.filter((flavour) => (textOf(flavour.body, 'dimension') ?? dimensions[0]) === dimension),
  );
  return groups
    .filter((group) => group.length > 0)
    .reduce<Named[][]>(
      (ways, group) => ways.flatMap((way) => group.map((flavour) => [...way, flavour])).slice(0, MOST_WAYS),
      [[]],
    );
}

const camelCase = (words: string[]) =>
  words.map((word, at) => (at ? word.charAt(0).toUpperCase() + word.slice(1) : word)).join('');
