import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { schema as published } from '@octokit/graphql-schema';
import { buildSchema, graphql } from 'graphql';
import { Certificates, createRoot } from '../../src/hosts/proxy/certificates.ts';

const schema = buildSchema(published.idl);

type Person = {
  id: number;
  login: string;
  emails?: { email: string; verified: boolean }[];
  scopes?: string;
  isStranger?: true;
};
type Fields = Record<string, unknown>;

/**
 * GitHub as far as Tarvik asks it, on this machine: programs given `env` reach it through a proxy that answers itself.
 * Queries are held against the schema that GitHub publishes, and answered out of `pulls`.
 */
export class OwnGitHub {
  /** Bare repositories, as "owner/name.git". They want a token. */
  readonly repositories = mkdtempSync(join(tmpdir(), 'tarvik-github-'));
  env!: Record<string, string>;
  /** By token. */
  people: Record<string, Person> = {};
  /** What the sign-in by code answers, one after another; the last one stays. */
  codes: Fields[] = [];
  pulls: Fields[] = [];
  /** The changed files of each pull request, by its number; a text stands for a page that is refused. */
  files: Record<number, (Fields | string)[]> = {};
  /** What was written by REST, and by whom. */
  written: { route: string; login: string; body: Fields }[] = [];
  /** So many of the next writes are taken, and nobody hears of it. */
  lost = 0;
  /** What the next writes get instead: one after another. */
  refusals: { status: number; answer: Fields }[] = [];
  /** A company's own, older one does not know of them. */
  hasStacks = true;
  /** Every request so far: "GET /user ada". */
  asked: string[] = [];
  #close = () => {};
  /** Runs before an answer goes out. */
  before: (request: string) => unknown = () => {};

  static async start(): Promise<OwnGitHub> {
    const own = new OwnGitHub();
    const root = await createRoot();
    const certificates = await Certificates.open(root.cert, root.key);
    const site = createTlsServer(
      {
        SNICallback: (host, done) =>
          void certificates.contextFor(host).then(
            (context) => done(null, context),
            (error) => done(error),
          ),
      },
      (request, response) => void own.#answer(request, response),
    );
    const proxy = createServer();
    const open = new Set<Socket>();
    proxy.on('connect', (_, socket: Socket) => {
      open.add(socket);
      socket.on('error', () => {});
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      site.emit('connection', socket);
    });
    proxy.listen(0, '127.0.0.1');
    await once(proxy, 'listening');
    own.#close = () => {
      proxy.close();
      for (const socket of open) socket.destroy();
    };
    const ca = join(own.repositories, 'ca.pem');
    writeFileSync(ca, root.cert);
    const https_proxy = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
    own.env = { https_proxy, no_proxy: '', NODE_EXTRA_CA_CERTS: ca, GIT_SSL_CAINFO: ca };
    return own;
  }

  /** From then on nobody answers. */
  end(): void {
    this.#close();
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = request.url!;
    // With or without ".git" behind the name.
    const [, repository, service] = /^(\/[^/]+\/[^/]+?)(?:\.git)?(\/(?:info\/refs|git-\w+-pack).*)$/.exec(path) ?? [];
    if (repository) return this.#git(request, response, `${repository}.git${service}`);
    const body = await text(request);
    const person = this.people[request.headers.authorization?.replace('Bearer ', '') ?? ''];
    const name = `${request.method} ${path}${person ? ` ${person.login}` : ''}`;
    this.asked.push(name);
    await this.before(name);
    const send = (status: number, answer: unknown, headers = {}) =>
      response.writeHead(status, { 'Content-Type': 'application/json', ...headers }).end(JSON.stringify(answer));

    if (path === '/login/device/code') {
      const pages = 'https://github.com/login/device';
      return void send(200, { device_code: 'd', user_code: 'ABCD-1234', verification_uri: pages, interval: 0.05 });
    }
    if (path === '/login/oauth/access_token')
      return void send(200, this.codes.length > 1 ? this.codes.shift() : this.codes[0]);
    if (!person) return void send(401, { message: 'Bad credentials' });
    const { emails, scopes, isStranger, ...user } = person;
    if (path === '/user') return void send(200, user, scopes === undefined ? {} : { 'X-OAuth-Scopes': scopes });
    if (path === '/user/emails') return void send(emails ? 200 : 403, emails ?? { message: 'Not for this token' });
    const [, number, page] =
      /^\/repos\/harbor-dev\/harbor\/pulls\/(\d+)\/files\?per_page=100&page=(\d)$/.exec(path) ?? [];
    if (number) {
      const rows = (this.files[Number(number)] ?? []).slice(100 * (Number(page) - 1)).slice(0, 100);
      return void (typeof rows[0] === 'string' ? send(502, { message: rows[0] }) : send(200, rows));
    }
    if (path.startsWith('/repos/')) {
      const refusal = this.refusals.shift();
      this.written.push({ route: path, login: person.login, body: JSON.parse(body) as Fields });
      if (refusal) return void send(refusal.status, refusal.answer);
      const node_id = this.#take(path, person.login, JSON.parse(body) as Fields);
      if (this.lost-- > 0) return void response.destroy();
      this.lost = 0;
      return void send(201, { node_id });
    }
    const { query, variables } = JSON.parse(body) as { query: string; variables: Fields };
    if (!this.hasStacks && query.includes('stackEntry'))
      return void send(200, { errors: [{ message: "Field 'stackEntry' doesn't exist on type 'PullRequest'" }] });
    const rootValue = {
      viewer: { login: person.login },
      search: this.#search,
      repository: isStranger ? null : this.#repository,
      resolveReviewThread: this.#settle(true),
      unresolveReviewThread: this.#settle(false),
    };
    send(200, await graphql({ schema, source: query, variableValues: variables, rootValue }));
  }

  /** From then on it is read with the pull request. */
  #take(route: string, login: string, { body, path, line, event, comments = [] }: Fields): string | undefined {
    const [, number, to] = /\/(\d+)\/(?:comments\/(\d+)\/replies|comments|reviews)$/.exec(route) ?? [];
    const pull = this.pulls.find((one) => one['number'] === Number(number));
    if (!pull) return undefined;
    const id = 1_000 + this.written.length * 100;
    const nodesOf = (name: string) =>
      ((pull[name] = { nodes: [], ...(pull[name] as object) }) as { nodes: Fields[] }).nodes;
    const said = (at: number, text: unknown) => comment(id + at, login, String(text), { viewerDidAuthor: true });
    const onLine = (at: number, place: Fields) =>
      nodesOf('reviewThreads').push(
        thread(`T${id + at}`, String(place['path']), Number(place['line']), [said(at, place['body'])]),
      );
    if (event) {
      const state = { COMMENT: 'COMMENTED', APPROVE: 'APPROVED' }[String(event)] ?? 'CHANGES_REQUESTED';
      nodesOf('reviews').push({
        id: `R${id}`,
        state,
        body,
        submittedAt: new Date().toISOString(),
        url: '',
        author: person(login),
      });
      for (const [at, place] of (comments as Fields[]).entries()) onLine(at, place);
      return `R${id}`;
    }
    if (path) onLine(0, { path, line, body });
    else if (!to) nodesOf('comments').push(said(0, body));
    else {
      const lists = nodesOf('reviewThreads').map((one) => (one['comments'] as { nodes: Fields[] }).nodes);
      lists.find(([first]) => first!['fullDatabaseId'] === to)?.push(said(0, body));
    }
    return `C${id}`;
  }

  /** By the words that Tarvik searches with. */
  #search = ({ query }: { query: string }) => {
    const place = /repo:(\S+)/.exec(query)?.[1];
    const list = /(review-requested|reviewed-by|-?author):@me/.exec(query)![1];
    const isListed = ({ lists, repository }: Fields) =>
      (lists as string[]).includes(list!) &&
      (!place || (repository as { nameWithOwner: string }).nameWithOwner === place);
    return { nodes: this.pulls.filter(isListed).map(asRead) };
  };

  #settle = (isResolved: boolean) => (given: { input: { threadId: string } }) => {
    const threads = this.pulls.flatMap((pull) => (pull['reviewThreads'] as { nodes: Fields[] }).nodes);
    const thread = threads.find(({ id }) => id === given.input.threadId);
    if (!thread) throw new Error('Could not resolve to a node.');
    return { thread: Object.assign(thread, { isResolved }) };
  };

  #repository = ({ owner, name }: Record<string, string>) => ({
    pullRequest: (asked: { number: number }) => {
      const isAsked = ({ number, repository }: Fields) =>
        number === asked.number && (repository as { nameWithOwner: string }).nameWithOwner === `${owner}/${name}`;
      const pull = this.pulls.find(isAsked);
      return pull ? asRead(pull) : null;
    },
    pullRequests: ({ headRefName }: { headRefName: string }) => ({
      nodes: this.pulls
        .filter(
          (pull) =>
            pull['headRefName'] === headRefName &&
            (pull['repository'] as { nameWithOwner: string }).nameWithOwner === `${owner}/${name}`,
        )
        .map(asRead),
    }),
  });

  async #git(request: IncomingMessage, response: ServerResponse, path: string): Promise<void> {
    const [, given = ''] = (request.headers.authorization ?? '').split(' ');
    // The token alone counts, whatever name stands before it.
    const [, token = ''] = Buffer.from(given, 'base64').toString().split(':');
    const { pathname, search } = new URL(path, 'https://github.com');
    const person = this.people[token];
    if (!person) return void response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="GitHub"' }).end();
    this.asked.push(`git ${pathname}${search} ${person.login}`);
    const cgi = spawn('git', ['http-backend'], {
      env: {
        PATH: process.env['PATH'],
        GIT_PROJECT_ROOT: this.repositories,
        GIT_HTTP_EXPORT_ALL: '1',
        REMOTE_USER: person.login,
        REQUEST_METHOD: request.method,
        PATH_INFO: pathname,
        QUERY_STRING: search.slice(1),
        CONTENT_TYPE: request.headers['content-type'] ?? '',
        HTTP_CONTENT_ENCODING: request.headers['content-encoding'] ?? '',
        GIT_PROTOCOL: String(request.headers['git-protocol'] ?? ''),
      },
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    // It may end without reading everything.
    cgi.stdin.on('error', () => {});
    request.pipe(cgi.stdin);
    const answer = Buffer.concat(await cgi.stdout.toArray());
    const end = answer.indexOf('\r\n\r\n');
    const headers = answer.subarray(0, end).toString().split('\r\n');
    const fields = headers.map((line) => line.split(': ') as [string, string]);
    const status = Number(fields.find(([key]) => key === 'Status')?.[1]?.slice(0, 3) ?? 200);
    response.writeHead(status, Object.fromEntries(fields)).end(answer.subarray(end + 4));
  }

  /** An empty repository, and where it lies. */
  repository(name: string): string {
    const folder = join(this.repositories, `${name}.git`);
    mkdirSync(folder, { recursive: true });
    return folder;
  }

  /** A pull request of `harbor-dev/harbor`, by Mira, that the searches named in `lists` find. */
  pull(number: number, title: string, more: Fields = {}): void {
    this.pulls.push({
      __typename: 'PullRequest',
      id: `P${number}`,
      number,
      title,
      url: `https://github.com/harbor-dev/harbor/pull/${number}`,
      lists: ['review-requested'],
      state: 'OPEN',
      isDraft: false,
      body: '',
      viewerDidAuthor: false,
      reviewThreads: { nodes: [] },
      createdAt: new Date(Date.now() - 86_400_000).toISOString(),
      updatedAt: new Date(Date.now() - 7_200_000).toISOString(),
      repository: { nameWithOwner: 'harbor-dev/harbor' },
      author: person('mirasato'),
      headRefName: `feature/${number}`,
      headRefOid: '0'.repeat(40),
      baseRefOid: 'b'.repeat(40),
      baseRefName: 'main',
      isCrossRepository: false,
      additions: 31,
      deletions: 9,
      changedFiles: 4,
      comments: { totalCount: 0 },
      reviewDecision: 'REVIEW_REQUIRED',
      mergeable: 'MERGEABLE',
      labels: { nodes: [] },
      reviewRequests: { nodes: [] },
      latestReviews: { nodes: [] },
      commits: { nodes: [{ commit: { statusCheckRollup: { state: 'SUCCESS' } } }] },
      ...more,
    });
  }
}

type Connection = { totalCount?: number; nodes?: Fields[] };

/** No more than was asked for, from the end that was asked for. */
const pages =
  ({ nodes = [], ...more }: Connection = {}) =>
  ({ first, last }: { first?: number; last?: number }) => ({
    totalCount: nodes.length,
    ...more,
    nodes: last === undefined ? nodes.slice(0, first) : nodes.slice(-last),
  });

function asRead(pull: Fields): Fields {
  const { comments, reviews, reviewThreads } = pull as Record<string, Connection>;
  const threads = reviewThreads!.nodes!.map((one) => ({ ...one, comments: pages(one['comments'] as Connection) }));
  return { ...pull, comments: pages(comments), reviews: pages(reviews), reviewThreads: pages({ nodes: threads }) };
}

export const person = (login: string) => ({ __typename: 'User', login, avatarUrl: '' });

/** A comment as GitHub gives it. Its id has no room in 32 bits, as those of today. */
export const comment = (id: number, login: string, body: string, more: Fields = {}) => ({
  id: `C${id}`,
  fullDatabaseId: String(3_000_000_000 + id),
  body,
  createdAt: new Date(Date.now() - 3_600_000 + id).toISOString(),
  url: '',
  viewerDidAuthor: false,
  diffHunk: '',
  author: person(login),
  ...more,
});

/** A thread on a line of a file. */
export const thread = (id: string, path: string, line: number | null, comments: Fields[], more: Fields = {}) => ({
  id,
  path,
  line,
  startLine: null,
  diffSide: 'RIGHT',
  isResolved: false,
  isOutdated: line === null,
  viewerCanResolve: true,
  comments: { nodes: comments },
  ...more,
});
