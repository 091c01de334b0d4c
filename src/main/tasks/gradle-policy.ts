const IDLE_TIMEOUT = 'org.gradle.daemon.idletimeout';
const HALF_AN_HOUR = 30 * 60 * 1000;

/** Lets the Gradle daemons of our builds end when nobody needs them, unless the person chose a time already. */
export function applyGradlePolicy(environment: NodeJS.ProcessEnv = process.env): void {
  const options = environment['GRADLE_OPTS']?.trim() ?? '';
  if (options.includes(IDLE_TIMEOUT)) return;
  environment['GRADLE_OPTS'] = `${options} -D${IDLE_TIMEOUT}=${HALF_AN_HOUR}`.trim();
}
