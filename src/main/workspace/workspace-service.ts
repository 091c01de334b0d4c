import { basename, join, resolve } from 'node:path';
import type { NativeCore } from '../../core/core.ts';
import type { VariantInfo } from '../../shared/devices.ts';
import type { DiskChanges } from '../../shared/files.ts';
import type { OpenedWorkspace } from '../../shared/folder.ts';
import { messageOf, type Outcome } from '../../shared/outcome.ts';
import { isBuildFile, isManifest, labelOf, PLATFORM_FOLDERS } from '../../shared/project-kinds.ts';
import type { BuildVariant, DetectedProject, RunTarget, Task, Toolchain } from '../../shared/workspace.ts';
import type { Devices } from '../devices/devices.ts';

/** Levels of folders below the root in which projects are looked for. */
const DEPTH = 2;

/** Everything that one run or build needs. */
export interface RunPlan {
  project: DetectedProject;
  installation: { rootPath: string; tools: Record<string, string> };
  target: RunTarget | null;
  variant: BuildVariant | null;
  mode: 'run' | 'build';
}

interface Detected {
  projects: DetectedProject[];
  /** Native projects inside the others: a cross-platform app's android/ and ios/. */
  platformProjects: DetectedProject[];
}

/** The folder open in the window: what it builds, as what, and on which device. */
export class WorkspaceService {
  #root: string | null = null;
  #detected: Detected = { projects: [], platformProjects: [] };
  /** Counts the openings: what was asked about a folder already left is dropped. */
  #generation = 0;
  /** The projects were found before their files changed. */
  #outdated = false;
  /** Settles once they are found anew. */
  #detecting: Promise<void> = Promise.resolve();
  #variants: BuildVariant[] | null = null;
  #variantScan: Promise<BuildVariant[]> | null = null;
  #selectedVariant: string | null = null;

  constructor(
    private native: () => NativeCore,
    private devices: Pick<Devices, 'findDevice' | 'getSelectedDeviceId' | 'setSelectedDevice'>,
  ) {}

  get rootPath(): string | null {
    return this.#root;
  }

  /** Changes nothing when it fails: the folder open before stays open. */
  async open(folder: string): Promise<Pick<OpenedWorkspace, 'rootPath' | 'name' | 'projects' | 'detectionMs'>> {
    const start = performance.now();
    const rootPath = resolve(folder);
    const detected = await this.#detect(rootPath);
    this.#enter(rootPath, detected);
    return {
      rootPath,
      name: basename(rootPath),
      projects: detected.projects.map(({ id, name, rootPath, primary }) => ({
        id,
        name,
        rootPath,
        kind: primary.providerId,
        kindLabel: labelOf(primary.providerId),
        confidence: primary.confidence,
        markers: primary.markers,
      })),
      detectionMs: performance.now() - start,
    };
  }

  /** Reads everything again that comes from the build files; the chosen variant stays while it is still there. */
  async sync(): Promise<Outcome<{ variants: number; syncMs: number }>> {
    if (this.#root === null) return { ok: false, error: 'No folder is open.' };
    const start = performance.now();
    const generation = this.#generation;
    const moved = { ok: false, error: 'The folder changed while it was being synced.' } as const;
    try {
      // An SDK may have been installed, moved or removed.
      this.native().forgetToolchains();
      const detected = await this.#detect(this.#root);
      if (generation !== this.#generation) return moved;
      this.#use(detected);
      const variants = await this.getVariants();
      if (generation !== this.#generation) return moved;
      if (!variants.some((variant) => variant.id === this.#selectedVariant)) this.#selectedVariant = null;
      return { ok: true, variants: variants.length, syncMs: performance.now() - start };
    } catch (error) {
      return { ok: false, error: messageOf(error) };
    }
  }

  /** Looks again: one may have been installed, moved or removed. */
  getToolchains(): Promise<Toolchain[]> {
    this.native().forgetToolchains();
    return this.native().workspaceToolchains();
  }

  /** A project may have come, gone or changed its kind, or be built in other ways: what was read of it is forgotten. */
  noteChanges({ paths, bulk }: DiskChanges): void {
    this.#outdated ||= bulk || paths.some(isManifest);
    if (!bulk && !paths.some((path) => isBuildFile(path) || this.native().isBuildPlugin(path))) return;
    this.native().doubtVariants();
    this.#variants = this.#variantScan = null;
  }

  /** Where Gradle refused a build because a name means several variants: these, which can be chosen from now on. */
  readGradleAnswer(projectRoot: string, output: string): string[] {
    const names = this.native().readGradleAnswer(projectRoot, output);
    if (names !== null) this.#variants = this.#variantScan = null;
    return names ?? [];
  }

  async getTasks(): Promise<Task[]> {
    await this.#findProjects();
    this.native().setVariant(await this.resolveVariant().catch(() => null));
    return this.native().workspaceTasks();
  }

  // Variants

  /** Read once for each opening: an Xcode project takes seconds to answer. */
  async getVariants(): Promise<BuildVariant[]> {
    if (this.#variants) return this.#variants;
    const generation = this.#generation;
    const scan = (this.#variantScan ??= this.native().workspaceVariants());
    try {
      const variants = await scan;
      if (generation !== this.#generation || scan !== this.#variantScan) return await this.getVariants();
      return (this.#variants = variants);
    } finally {
      if (this.#variantScan === scan) this.#variantScan = null;
    }
  }

  async getVariantInfos(again = false): Promise<VariantInfo[]> {
    await this.#findProjects();
    if (again) this.#variants = this.#variantScan = null;
    return (await this.getVariants()).map(({ metadata, ...variant }) => ({
      ...variant,
      providerLabel: labelOf(variant.providerId),
    }));
  }

  getSelectedVariantId(): string | null {
    return this.#selectedVariant;
  }

  setSelectedVariant(id: string | null): void {
    this.#selectedVariant = id;
  }

  /** The variant that builds use: the chosen one, else a sensible one. */
  async resolveVariant(): Promise<BuildVariant | null> {
    return this.#pickVariant(await this.getVariants());
  }

  #pickVariant(variants: BuildVariant[]): BuildVariant | null {
    const chosen = variants.find((variant) => variant.id === this.#selectedVariant);
    return chosen ?? variants.find((variant) => variant.runnable) ?? variants[0] ?? null;
  }

  /** Plans a run or build, or says in one sentence what is missing for it. */
  async planRun(mode: 'run' | 'build' = 'run'): Promise<{ plan: RunPlan } | { error: string }> {
    try {
      const chosen = this.devices.getSelectedDeviceId();
      const target = chosen === null ? null : await this.devices.findDevice(chosen);
      if (!target && mode === 'run') return { error: 'Choose a device to run on first.' };
      const provider = target?.providerId ?? (await this.resolveVariant())?.providerId;
      if (!provider) return { error: 'Nothing in this workspace is built this way.' };
      const projects = this.#allProjects.filter(({ matches }) =>
        matches.some((match) => match.providerId === provider),
      );
      if (projects.length === 0) {
        const purpose = target ? 'to run on that device' : 'to build';
        return { error: `This workspace has no ${labelOf(provider)} project ${purpose}.` };
      }
      const installation = await this.native().toolchainInstallation(provider);
      if (!installation) {
        return { error: provider === 'android' ? 'The Android SDK is not installed.' : 'Xcode is not installed.' };
      }
      const variants = (await this.getVariants()).filter((variant) => variant.providerId === provider);
      const variant = this.#pickVariant(variants);
      const project = projects.find(({ rootPath }) => rootPath === variant?.metadata?.projectRoot) ?? projects[0]!;
      return { plan: { project, installation, target, variant, mode } };
    } catch (error) {
      return { error: messageOf(error) };
    }
  }

  // Projects

  get #allProjects(): DetectedProject[] {
    return [...this.#detected.projects, ...this.#detected.platformProjects];
  }

  #enter(root: string, detected: Detected): void {
    this.#root = root;
    this.#generation += 1;
    this.#detecting = Promise.resolve();
    // Nobody watched its build files while it was away.
    this.native().doubtVariants();
    this.#selectedVariant = null;
    this.devices.setSelectedDevice(null);
    this.#use(detected);
  }

  #use(detected: Detected): void {
    this.#detected = detected;
    this.#variants = this.#variantScan = null;
    this.native().setWorkspace(this.#allProjects);
  }

  async #findProjects(): Promise<void> {
    if (this.#outdated && this.#root !== null) this.#detecting = this.#detectAgain(this.#root);
    await this.#detecting;
  }

  /** The variants stay until a sync: reading them can take long. */
  async #detectAgain(root: string): Promise<void> {
    const generation = this.#generation;
    this.#outdated = false;
    const detected = await this.#detect(root).catch(() => null);
    if (!detected || generation !== this.#generation) return;
    this.#detected = detected;
    this.native().setWorkspace(this.#allProjects);
  }

  async #detect(root: string): Promise<Detected> {
    const native = this.native();
    const projects = await native.detectWorkspace(root, DEPTH);
    const platformProjects = await Promise.all(
      projects.flatMap((project) =>
        PLATFORM_FOLDERS.filter(({ provider }) => project.matches.every((match) => match.providerId !== provider)).map(
          async ({ folder, provider }) => (await native.detectProjectAs(join(project.rootPath, folder), provider))[0],
        ),
      ),
    );
    return { projects, platformProjects: platformProjects.filter((project) => project !== undefined) };
  }
}
