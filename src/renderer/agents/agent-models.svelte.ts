/** The models that the coding agents offer, as last heard from them: at once after a start, too. */
import { type ChatModel, isChatEffort, isChatEngine, isChatModel } from '../../shared/chats.ts';
import { isRecord, readJson, writeText } from '../state/storage.ts';

const KEY = 'tarvik.agents.models';

export class AgentModels {
  list = $state.raw<readonly ChatModel[]>(parseModels(readJson(KEY)));

  /** An agent that says nothing this time keeps its models. */
  note(models: readonly ChatModel[]): void {
    const kept = this.list.filter(({ engine }) => !models.some((model) => model.engine === engine));
    const list = [...models, ...kept].sort((one, other) => one.engine.localeCompare(other.engine));
    const written = JSON.stringify(list);
    if (written === JSON.stringify(this.list)) return;
    this.list = list;
    writeText(KEY, written);
  }

  async load(): Promise<void> {
    try {
      this.note(await tarvik.agents.models());
    } catch {
      // Those that were heard last are still there.
    }
  }
}

function parseModels(raw: unknown): ChatModel[] {
  return (Array.isArray(raw) ? raw : []).flatMap((model: unknown): ChatModel[] => {
    const { engine, value, label, description, efforts } = isRecord(model) ? model : {};
    if (!isChatEngine(engine) || (value !== null && !isChatModel(value)) || typeof label !== 'string') return [];
    const words = Array.isArray(efforts) ? efforts.filter(isChatEffort) : [];
    return [{ engine, value, label, description: String(description ?? ''), efforts: words }];
  });
}
