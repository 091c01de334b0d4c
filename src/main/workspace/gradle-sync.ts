import type { Task } from '../../shared/workspace.ts';

/** One task for each folder with a Gradle wrapper: reading the dependencies makes Gradle download them. */
export function dependencyTasks(tasks: Task[], taskPrefix: string): Task[] {
  const wrappers = new Map<string, Task>();
  for (const task of tasks) {
    const isWrapper = task.providerId === 'android' && /(?:^|[\\/])gradlew(?:\.bat)?$/.test(task.command);
    if (isWrapper && !wrappers.has(task.cwd)) wrappers.set(task.cwd, task);
  }
  return [...wrappers.values()].map((task, at) => ({
    ...task,
    id: `${taskPrefix}gradle-sync${at ? `-${at + 1}` : ''}`,
    name: 'Gradle sync',
    description: `${task.command} dependencies`,
    args: ['dependencies'],
  }));
}
