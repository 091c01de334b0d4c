import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

export const GRADLE_WRAPPER = process.platform === 'win32' ? 'gradlew.bat' : 'gradlew';

/** How to get a project's own Gradle where it has none; null where it is there. */
export function missingWrapper(folder: string): string | null {
  if (existsSync(join(folder, GRADLE_WRAPPER))) return null;
  // Flutter keeps it out of git, and puts it there with the first build.
  if (existsSync(join(dirname(folder), 'pubspec.yaml'))) {
    return `${basename(folder)}/${GRADLE_WRAPPER} is not there yet. Make it with: flutter build apk --debug`;
  }
  return `The project has no ${GRADLE_WRAPPER}. Make it with: gradle wrapper`;
}
