/** What the proxy's engine is asked, and what it tells: spoken between the main process and the engine's own program. */
import type { FlowBody, FlowMessage, HeaderPair, ResumeAction, RuleAction, SendRequest } from './proxy.ts';

export interface ProxyCore {
  /** Starts, or starts again with other settings; answers the port really bound. A wanted port that is taken is no failure. */
  proxyStart(options: ProxyStart): Promise<{ port: number }>;
  /** All listeners end, and what is held is cut off. What was recorded stays. */
  proxyStop(): Promise<void>;
  /** Rows that are new or have changed since the last call; an empty list only after the wait. */
  proxyNext(ms: number): Promise<FlowRow[]>;
  /** Opens a listener of its own for a device and answers its port. */
  proxyListen(deviceId: string, name: string): Promise<number>;
  proxyUnlisten(deviceId: string): Promise<void>;
  /**
   * Also while stopped. Rejects, and keeps the rules it had, when one of them cannot be understood. What comes from now on
   * belongs to their repository.
   */
  proxySetRules(rules: EngineRule[], repository: string): Promise<void>;
  proxySetDecrypt(decryptAll: boolean, hosts: string[]): Promise<void>;
  proxySetRecording(on: boolean): Promise<void>;
  /** A new root certificate and its key, as PEM. */
  proxyCreateCa(): Promise<{ cert: string; key: string }>;
  /** Hosts whose certificate a client refused are read again. */
  proxyForgetRefusals(): Promise<void>;
  /** Null: cleared, or too old; but for one that a script holds. */
  proxyDetail(id: number): Promise<FlowDetailRow | null>;
  /** The flows whose headers or bodies hold a text. */
  proxySearch(text: string): Promise<number[]>;
  /** Answers which are held for somebody: they stay on the list. */
  proxyClear(): Promise<number[]>;
  /** One that is held for somebody is cut off. */
  proxyRemove(ids: number[]): Promise<void>;
  /** Takes back that flows were removed or cleared; answers how many of them were still there. */
  proxyRestore(ids: number[]): Promise<number>;
  /** @param repository whose it is: the rules of another one do not touch it; without a word, that of the rules */
  proxyReplay(id: number, repository?: string): Promise<number>;
  proxySend(request: SendRequest, repository?: string): Promise<number>;
  proxyResume(id: number, action: ResumeAction): Promise<void>;
  proxyImport(entries: ImportEntry[], repository: string): Promise<number[]>;
  /** Writes requests to a HAR file, earlier ones first; answers how many: some may be gone, or never were readable. */
  proxySaveHar(ids: number[], path: string, version: string): Promise<number>;
  /** Takes over the requests of a HAR file, as far as there is room. */
  proxyLoadHar(path: string, repository: string): Promise<HarRead>;
}

export type ProxyStart = {
  port: number;
  cert: string;
  key: string;
  decryptAll: boolean;
  hosts: string[];
  rules: EngineRule[];
  repository: string;
  /** All of them: earlier listeners of others close. */
  devices: { id: string; name: string; port: number }[];
  /** Requests of this machine count like a device's. */
  loopbackDevice?: true;
};

export type EngineRule = {
  id: string;
  name: string;
  enabled: boolean;
  method?: string;
  url: string;
  regex: boolean;
  action: RuleAction;
};

export type FlowClient = { kind: 'device' | 'simulator' | 'composer' | 'import'; name: string; id?: string };

export type FlowRow = {
  id: number;
  started: number;
  method: string;
  url: string;
  scheme: string;
  host: string;
  path: string;
  state: 'pending' | 'done' | 'tunnel' | 'failed';
  status?: number;
  contentType?: string;
  error?: string;
  requestSize: number;
  responseSize: number;
  durationMs?: number;
  ttfbMs?: number;
  /** Whose rules held when it came: agents of others do not get to it. */
  repository: string;
  /** The names of the rules that acted. */
  rules: string[];
  mocked?: boolean;
  edited?: boolean;
  paused?: 'request' | 'response';
  /** The id of the rule that holds it. */
  pausedBy?: string;
  /** That rule's script has to let it go. */
  scripted?: true;
  /** On no list: it was cleared, or nothing is recorded. Only a script waits for it. */
  unlisted?: true;
  client?: FlowClient;
  graphql?: string;
  messages?: number;
  remote?: string;
  untrusted?: boolean;
};

export type FlowDetailRow = {
  summary: FlowRow;
  version: string;
  request: FlowBody;
  response: FlowBody | null;
  messages: FlowMessage[];
};

export type ImportEntry = {
  started: number;
  method: string;
  url: string;
  version: string;
  requestHeaders: HeaderPair[];
  requestBody?: string;
  requestBase64?: string;
  status?: number;
  responseHeaders?: HeaderPair[];
  responseBody?: string;
  responseBase64?: string;
  durationMs?: number;
  ttfbMs?: number;
  /** What went wrong with it, also after an answer had begun. */
  error?: string;
  messages?: FlowMessage[];
};

/** How many requests a file holds, how many of them are listed now, and of how many of those a part is missing. */
export type HarRead = { found: number; count: number; cut: number };

/** How the main process asks the engine's program. */
export type EngineCall = { seq: number; method: keyof ProxyCore; args: unknown[] };
export type EngineAnswer = { seq: number; result?: unknown; error?: string };
