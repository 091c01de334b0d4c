import { EnvHttpProxyAgent } from 'undici';
import { objectIn, type Reply, textIn } from './reply.ts';

export const WEB_HOST = 'github.com';
export const WEB = `https://${WEB_HOST}`;
const API = 'https://api.github.com';

const QUICK_MS = 20_000;
const QUERY_MS = 30_000;

/** No answer came that can be read; the message is a sentence for the developer. */
export class Unreachable extends Error {
  constructor(cause: unknown) {
    super(`Could not reach GitHub: ${reasonOf(cause)}`);
  }
}

/** What really went wrong: fetch itself only says that it failed. */
function reasonOf(error: unknown): string {
  let found = error as Error & { code?: string; errors?: Error[] };
  for (let next: unknown = found; next instanceof Error; next = next.cause ?? (next as typeof found).errors?.[0])
    found = next as typeof found;
  if (found.name === 'TimeoutError') return 'no answer came in time.';
  return found.message || found.code || String(error);
}

export interface ApiAnswer {
  /** Of HTTP. */
  status: number;
  ok: boolean;
  /** Empty for a reply that is no JSON object. */
  body: Reply;
  /** Parsed, whatever it is. */
  json: unknown;
  /** What the token may do; null where GitHub does not say. */
  scopes: string | null;
}

/** One way to GitHub for all that Tarvik asks there. Whatever fails before an answer throws `Unreachable`. */
export class GitHubApi {
  #agent: EnvHttpProxyAgent | undefined;

  get(token: string, route: string): Promise<ApiAnswer> {
    return this.#rest(token, route, {}, QUICK_MS);
  }

  /** The same for what may take GitHub long to put together. */
  read(token: string, route: string): Promise<ApiAnswer> {
    return this.#rest(token, route, {}, QUERY_MS);
  }

  post(token: string, route: string, body: object): Promise<ApiAnswer> {
    return this.#rest(token, route, { method: 'POST', body: JSON.stringify(body) }, QUERY_MS);
  }

  #rest(token: string, route: string, request: RequestInit, limit: number): Promise<ApiAnswer> {
    const headers = {
      Accept: 'application/vnd.github+json',
      'X-GitHub-Api-Version': '2022-11-28',
      ...(request.body ? { 'Content-Type': 'application/json' } : {}),
      ...bearer(token),
    };
    return this.#ask(`${API}${route}`, { ...request, headers }, limit);
  }

  query(token: string, query: string, variables: Record<string, string | number>): Promise<ApiAnswer> {
    const headers = { 'Content-Type': 'application/json', ...bearer(token) };
    return this.#ask(
      `${API}/graphql`,
      { method: 'POST', headers, body: JSON.stringify({ query, variables }) },
      QUERY_MS,
    );
  }

  /** Of the web pages, which answer JSON to a program. */
  async form(path: string, fields: Record<string, string>, stop: AbortSignal): Promise<Reply> {
    const headers = { Accept: 'application/json', 'Content-Type': 'application/x-www-form-urlencoded' };
    const body = new URLSearchParams(fields).toString();
    const { json } = await this.#ask(`${WEB}${path}`, { method: 'POST', headers, body }, QUICK_MS, stop);
    if (json === null) throw new Unreachable(new Error('its answer cannot be read.'));
    return objectIn(json);
  }

  async #ask(address: string, request: RequestInit, limit: number, stop?: AbortSignal): Promise<ApiAnswer> {
    const signals = [AbortSignal.timeout(limit), ...(stop ? [stop] : [])];
    // Not before the first request: a company's proxy may be known to the login shell alone, which is asked at the start.
    this.#agent ??= new EnvHttpProxyAgent();
    const init: RequestInit = {
      ...request,
      headers: { 'User-Agent': 'Tarvik', ...request.headers },
      signal: AbortSignal.any(signals),
      // Node's own types are those of the version inside it.
      dispatcher: this.#agent as unknown as RequestInit['dispatcher'],
    };
    try {
      const response = await fetch(address, init);
      const json = parsed(await response.text());
      const scopes = response.headers.get('x-oauth-scopes');
      return { status: response.status, ok: response.ok, body: objectIn(json), json, scopes };
    } catch (error) {
      throw new Unreachable(error);
    }
  }
}

const bearer = (token: string) => ({ Authorization: `Bearer ${token}` });

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** The first thing that a GraphQL reply complains about; null when it has no complaint. */
export function complaintOf({ body }: ApiAnswer, login: string): string | null {
  const [first] = Array.isArray(body['errors']) ? body['errors'].map(objectIn) : [];
  if (!first) return null;
  if (first['type'] === 'INSUFFICIENT_SCOPES')
    return `${login} needs to sign in again to grant Tarvik a permission GitHub now asks for. Use GitHub in Settings, Tools.`;
  return textIn(first['message']);
}

/** Why GitHub did not do what was asked, as it says itself; `failed` where it says nothing. */
export function refusalOf({ status, body }: ApiAnswer, failed: string): string {
  if (status === 401) return 'GitHub no longer accepts this sign-in. Sign in again.';
  const message = textIn(body['message']);
  if (status === 403) return message ?? 'GitHub refused that: this account may not write here.';
  const entries = Array.isArray(body['errors']) ? body['errors'] : [];
  const details = entries.map((entry) => {
    const { message, field, code } = objectIn(entry);
    return textIn(entry) ?? textIn(message) ?? (textIn(field) ? `${field}: ${code}` : null);
  });
  return [message, ...details].filter(Boolean).join('. ') || `${failed} (GitHub answered ${status}).`;
}
