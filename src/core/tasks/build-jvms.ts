import { readdirSync, readFileSync } from 'node:fs';
import { readFile, readlink } from 'node:fs/promises';
import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { BUILD_OWNER, type SurveyedJvm } from '../../shared/tasks.ts';

type Kind = { kind: string; stoppable: boolean };

const CLIENT: Kind = { kind: 'gradle-client', stoppable: false };

/** The main classes of the processes that builds leave behind, or wait for. */
const KINDS: Record<string, Kind> = {
  'org.gradle.launcher.daemon.bootstrap.GradleDaemon': { kind: 'gradle-daemon', stoppable: true },
  'org.jetbrains.kotlin.daemon.KotlinCompileDaemon': { kind: 'kotlin-daemon', stoppable: true },
  'org.gradle.wrapper.GradleWrapperMain': CLIENT,
  'org.gradle.launcher.GradleMain': CLIENT,
  'worker.org.gradle.process.internal.worker.GradleWorkerMain': { kind: 'gradle-worker', stoppable: true },
};

/** The kernel counts process times in hundredths of a second, whatever its own clock does. */
const TICKS = 100;
const DEFAULT_GRACE_MS = 2_000;
const LOOK_AGAIN_MS = 50;

/** The developer's own build processes, the oldest first. */
export async function buildJvms(): Promise<SurveyedJvm[]> {
  const uptime = await readUptime();
  const pids = readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  const found = await Promise.all(pids.map((pid) => readJvm(Number(pid), uptime)));
  return found.filter((jvm) => jvm !== null).sort((a, b) => b.ageSeconds - a.ageSeconds || a.pid - b.pid);
}

/** Answers how many of them have ended. Ids come from a list on screen: each is looked at again before a signal. */
export async function stopBuildJvms(pids: number[], graceMs = DEFAULT_GRACE_MS): Promise<number> {
  const ended = await Promise.all([...new Set(pids)].map((pid) => stopJvm(pid, graceMs)));
  return ended.filter(Boolean).length;
}

async function stopJvm(pid: number, graceMs: number): Promise<boolean> {
  const jvm = await readJvm(pid, await readUptime());
  if (!jvm?.stoppable || !signal(pid, 'SIGTERM')) return false;
  const end = performance.now() + graceMs;
  while (performance.now() < end) {
    await sleep(LOOK_AGAIN_MS);
    if (!(await isStill(jvm))) return true;
  }
  return (await isStill(jvm)) ? signal(pid, 'SIGKILL') : true;
}

async function isStill(before: SurveyedJvm): Promise<boolean> {
  const now = await readJvm(before.pid, await readUptime());
  return now?.kind === before.kind && now.ageSeconds >= before.ageSeconds;
}

/** Its arguments from the main class on, and what that is. */
function programOf(pid: number): { program: Kind; args: string[] } | null {
  // One after the other: for hundreds of processes a promise each takes far longer than the reading.
  const args = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0');
  if (basename(args[0] ?? '') !== 'java') return null;
  const main = args.findIndex((arg) => Object.hasOwn(KINDS, arg));
  if (main >= 0) return { program: KINDS[args[main]!]!, args: args.slice(main) };
  const jar = args[args.indexOf('-jar') + 1]!;
  return basename(jar) === 'gradle-wrapper.jar' ? { program: CLIENT, args: [] } : null;
}

async function readJvm(pid: number, uptime: number): Promise<SurveyedJvm | null> {
  const folder = `/proc/${pid}`;
  try {
    const found = programOf(pid);
    if (found === null) return null;
    const { program, args } = found;
    const [stat, status, environment, cwd] = await Promise.all([
      readFile(`${folder}/stat`, 'utf8'),
      readFile(`${folder}/status`, 'utf8'),
      readFile(`${folder}/environ`, 'utf8').catch(() => ''),
      readlink(`${folder}/cwd`).catch(() => null),
    ]);
    const field = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(status)?.[1] ?? 0);
    if (field('Uid') !== process.getuid?.()) return null;
    // The program's name stands in brackets and may hold blanks and brackets itself.
    const times = stat
      .slice(stat.lastIndexOf(')') + 2)
      .split(' ')
      .map(Number);
    const daemon = program.kind === 'gradle-daemon';
    const owner = environment.split('\0').find((entry) => entry.startsWith(`${BUILD_OWNER}=`));
    return {
      pid,
      parent: field('PPid'),
      ...program,
      ...(owner && { owner: owner.slice(BUILD_OWNER.length + 1) }),
      ...(daemon && args[1] && { detail: args[1] }),
      // An idle daemon that has not built yet stands in its own folder.
      ...(daemon && cwd && !/\/daemon\/[^/]+$/.test(cwd) && { project: cwd }),
      memoryBytes: field('VmRSS') * 1024,
      ageSeconds: Math.max(0, uptime - times[19]! / TICKS),
      cpuSeconds: (times[11]! + times[12]!) / TICKS,
    };
  } catch {
    // It ended while we read.
    return null;
  }
}

async function readUptime(): Promise<number> {
  return Number.parseFloat(await readFile('/proc/uptime', 'utf8'));
}

function signal(pid: number, name: NodeJS.Signals): boolean {
  try {
    return process.kill(pid, name);
  } catch {
    return false;
  }
}
