import type { Outcome } from '../../shared/outcome.ts';
import type { SyncOutcome, TaskRow } from '../../shared/runs.ts';
import type { Task } from '../../shared/workspace.ts';
import type { Devices } from '../devices/devices.ts';
import type { TaskRunner } from '../tasks/task-runner.ts';
import { dependencyTasks } from './gradle-sync.ts';
import { missingWrapper } from './gradle-wrapper.ts';
import type { WorkspaceService } from './workspace-service.ts';

/**
 * The open folder's tasks as the page knows them. Their ids stand behind the checkout's prefix, so that a window
 * which has moved on never starts or stops another worktree's task.
 */
export class WorkspaceTasks {
  constructor(
    private workspace: WorkspaceService,
    private devices: Pick<Devices, 'taskEnv'>,
    private runner: TaskRunner,
    private taskPrefix: () => string,
  ) {}

  async list(): Promise<TaskRow[]> {
    const tasks = await this.workspace.getTasks();
    const prefix = this.taskPrefix();
    return tasks.map(({ id, name, description, group, providerId, cwd }) => {
      return { id: prefix + id, name, description, group, providerId, cwd };
    });
  }

  async run(taskId: string): Promise<Outcome> {
    const prefix = this.taskPrefix();
    if (!taskId.startsWith(prefix)) return { ok: false, error: 'That task belongs to another worktree.' };
    const task = (await this.workspace.getTasks()).find(({ id }) => prefix + id === taskId);
    if (!task) return { ok: false, error: 'That task no longer exists.' };
    return this.#run({ ...task, id: taskId });
  }

  /** Reads the build files again, and lets Gradle download what they now name. */
  async sync(): Promise<SyncOutcome> {
    const synced = await this.workspace.sync();
    if (!synced.ok) return synced;
    const dependencies: string[] = [];
    for (const task of dependencyTasks(await this.workspace.getTasks(), this.taskPrefix())) {
      if ((await this.#run(task)).ok) dependencies.push(task.id);
    }
    return { ...synced, dependencies };
  }

  async #run(task: Task): Promise<Outcome> {
    const missing = task.command === './gradlew' ? missingWrapper(task.cwd) : null;
    if (missing) return { ok: false, error: missing };
    const launched = { ...task, env: { ...task.env, ...(await this.devices.taskEnv(task)) } };
    if (task.providerId !== 'android') return this.runner.run(launched);
    return this.runner.run(launched, ({ code, output = '' }) => {
      if (code) this.workspace.readGradleAnswer(task.cwd, output);
    });
  }
}
