import type { GitCheckout } from '../../core/core.ts';
import type {
  GitHubRepo,
  InlineComment,
  PullCheck,
  PullComment,
  PullDetail,
  PullFile,
  PullReview,
  PullThread,
  ReviewSubmission,
  Sent,
} from '../../shared/github.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { GitHubAccounts } from './accounts.ts';
import { type ApiAnswer, complaintOf, type GitHubApi, refusalOf, Unreachable } from './github-api.ts';
import { CHECKS, mayReadTeams, pullFields, pullRequestIn, VERDICTS } from './pull-requests.ts';
import { nodesIn, numberIn, objectIn, personIn, type Reply, textIn } from './reply.ts';

const PER_PAGE = 100;
const MOST_PAGES = 3;

type Held = NonNullable<Awaited<ReturnType<GitHubAccounts['heldFor']>>>;

/** One pull request read whole, and answered. Nothing is kept here: what GitHub refuses stays with whoever wrote it. */
export class Reviews {
  constructor(
    private api: GitHubApi,
    private accounts: GitHubAccounts,
  ) {}

  detail(git: GitCheckout, repo: GitHubRepo, number: number): Promise<Outcome<{ detail: PullDetail }>> {
    return this.#as<{ detail: PullDetail }>(
      git,
      'Sign in to GitHub to read this pull request.',
      async ({ token, account }) => {
        const asked = { owner: repo.owner, name: repo.name, number };
        const ask = () =>
          Promise.all([
            this.api.query(token, detailQuery(mayReadTeams(account.scopes)), asked),
            this.#files(token, repo, number),
          ]);
        let [reply, { files, truncated, heads }] = await ask();
        // Somebody pushed in between: the lines of one commit would be read, and approved, under the name of another.
        if (heads.some((head) => head !== headIn(reply))) [reply, { files, truncated, heads }] = await ask();
        if (reply.status === 401) return { ok: false, error: refusalOf(reply, '') };
        const data = objectIn(reply.body['data']);
        const pull = objectIn(objectIn(data['repository'])['pullRequest']);
        const read = detailIn(pull);
        if (!read) {
          const place = `${repo.owner}/${repo.name}`;
          const unseen = `There is no pull request #${number} in ${place}, or this account cannot see it.`;
          return {
            ok: false,
            error: complaintOf(reply, account.login) ?? (reply.ok ? unseen : refusalOf(reply, unseen)),
          };
        }
        const viewerLogin = textIn(objectIn(data['viewer'])['login']);
        return { ok: true, detail: { ...read, repo, files, truncated, viewerLogin, fetchedAt: Date.now() } };
      },
    );
  }

  async #files(
    token: string,
    repo: GitHubRepo,
    number: number,
  ): Promise<Pick<PullDetail, 'files' | 'truncated'> & { heads: string[] }> {
    const files: PullFile[] = [];
    const heads: string[] = [];
    for (let page = 1; page <= MOST_PAGES; page++) {
      const answer = await this.api.read(token, `${routeOf(repo, number)}/files?per_page=${PER_PAGE}&page=${page}`);
      // What is missing then is not to be taken for all there is.
      if (!answer.ok || !Array.isArray(answer.json)) return { files, heads, truncated: true };
      files.push(...answer.json.flatMap((entry) => fileIn(objectIn(entry)) ?? []));
      heads.push(...answer.json.flatMap((entry) => commitOf(objectIn(entry)) ?? []));
      if (answer.json.length < PER_PAGE) return { files, heads, truncated: false };
    }
    return { files, heads, truncated: true };
  }

  comment(git: GitCheckout, repo: GitHubRepo, number: number, body: string): Promise<Sent> {
    const route = routeOf(repo, number, 'issues');
    return this.#write(
      git,
      'Sign in to GitHub to comment.',
      `${route}/comments`,
      { body },
      'The comment was not posted',
    );
  }

  reply(git: GitCheckout, repo: GitHubRepo, number: number, commentId: number, body: string): Promise<Sent> {
    const route = `${routeOf(repo, number)}/comments/${commentId}/replies`;
    return this.#write(git, 'Sign in to GitHub to reply.', route, { body }, 'The reply was not posted');
  }

  inlineComment(git: GitCheckout, repo: GitHubRepo, number: number, comment: InlineComment): Promise<Sent> {
    const { commitId: commit_id, path, line, side, body } = comment;
    const route = `${routeOf(repo, number)}/comments`;
    const sent = { commit_id, path, line, side, body };
    return this.#write(git, 'Sign in to GitHub to comment.', route, sent, 'The comment was not posted');
  }

  /** All of it or nothing: a verdict never goes out without its comments. */
  review(git: GitCheckout, repo: GitHubRepo, number: number, commit: string, given: ReviewSubmission): Promise<Sent> {
    const comments = given.comments.map(({ path, line, side, body }) => ({ path, line, side, body }));
    const sent = { commit_id: commit, event: given.event, body: given.body, comments };
    const route = `${routeOf(repo, number)}/reviews`;
    return this.#write(git, 'Sign in to GitHub to review.', route, sent, 'The review was not submitted');
  }

  resolveThread(git: GitCheckout, threadId: string, resolved: boolean): Promise<Outcome> {
    return this.#as<{}>(git, 'Sign in to GitHub first.', async ({ token, account }) => {
      const verb = resolved ? 'resolveReviewThread' : 'unresolveReviewThread';
      const change = `mutation ($id: ID!) { ${verb}(input: { threadId: $id }) { thread { id } } }`;
      const reply = await this.api.query(token, change, { id: threadId });
      const error =
        complaintOf(reply, account.login) ?? (reply.ok ? null : refusalOf(reply, 'The thread was not changed'));
      return error === null ? { ok: true } : { ok: false, error };
    });
  }

  async #write(git: GitCheckout, signIn: string, route: string, body: object, failed: string): Promise<Sent> {
    const sent = await this.#as<{ id?: string; refused?: true }>(git, signIn, async ({ token }) => {
      const answer: ApiAnswer = await this.api.post(token, route, body);
      if (answer.ok) return { ok: true, id: textIn(answer.body['node_id']) ?? undefined };
      // What stands between may have given up on an answer that GitHub was still writing.
      const refused = answer.status < 500 ? ({ refused: true } as const) : {};
      return { ok: false, error: refusalOf(answer, failed), ...refused };
    });
    return !sent.ok && sent.error === signIn ? { ...sent, refused: true } : sent;
  }

  async #as<T>(git: GitCheckout, signIn: string, job: (held: Held) => Promise<Outcome<T>>): Promise<Outcome<T>> {
    const failed = (error: string) => ({ ok: false, error }) as Outcome<T>;
    const held = await this.accounts.heldFor(git);
    if (!held) return failed(signIn);
    try {
      return await job(held);
    } catch (error) {
      if (error instanceof Unreachable) return failed(error.message);
      throw error;
    }
  }
}

const routeOf = ({ owner, name }: GitHubRepo, number: number, kind = 'pulls'): string =>
  `/repos/${encodeURIComponent(owner)}/${encodeURIComponent(name)}/${kind}/${number}`;

const AUTHOR = 'author { login avatarUrl(size: 48) }';
// The shorter ids that GitHub gave before have no room for newer comments.
const COMMENT = `id fullDatabaseId body createdAt url viewerDidAuthor ${AUTHOR}`;

const detailQuery = (teams: boolean) => `
  query ($owner: String!, $name: String!, $number: Int!) {
    viewer { login }
    repository(owner: $owner, name: $name) { pullRequest(number: $number) {
      ${pullFields(teams, 10)}
      body state headRefOid baseRefOid viewerDidAuthor
      runs: commits(last: 1) { nodes { commit { statusCheckRollup { contexts(first: 30) { nodes {
        ... on CheckRun { name conclusion status detailsUrl }
        ... on StatusContext { context state targetUrl }
      } } } } } }
      comments(last: 100) { totalCount nodes { ${COMMENT} } }
      reviews(last: 100) { totalCount nodes { id state body submittedAt url ${AUTHOR} } }
      reviewThreads(last: 100) { totalCount nodes {
        id isResolved isOutdated path line startLine diffSide viewerCanResolve
        comments(first: 50) { totalCount nodes { ${COMMENT} diffHunk } }
        newest: comments(last: 50) { nodes { ${COMMENT} } }
      } }
    } }
  }`;

type Read = Omit<PullDetail, 'repo' | 'files' | 'truncated' | 'viewerLogin' | 'fetchedAt'>;

function detailIn(node: Reply): Read | null {
  const pull = pullRequestIn(node);
  if (!pull) return null;
  const { repo: _, comments: __, ...facts } = pull;
  const threads = nodesIn(node['reviewThreads']);
  const unlisted = ['comments', 'reviews', 'reviewThreads'].map((name) => unlistedIn(node[name]));
  // Of a long thread the middle is missing.
  for (const { comments, newest } of threads) unlisted.push(Math.max(0, unlistedIn(comments) - nodesIn(newest).length));
  const [run] = nodesIn(node['runs']);
  const rollup = objectIn(objectIn(run?.['commit'])['statusCheckRollup']);
  return {
    ...facts,
    body: textIn(node['body']) ?? '',
    state: node['state'] === 'MERGED' ? 'merged' : node['state'] === 'CLOSED' ? 'closed' : 'open',
    headSha: textIn(node['headRefOid']) ?? '',
    baseSha: textIn(node['baseRefOid']) ?? '',
    viewerDidAuthor: node['viewerDidAuthor'] === true,
    checkRuns: nodesIn(rollup['contexts']).flatMap((check) => checkIn(check) ?? []),
    unlisted: unlisted.reduce((sum, count) => sum + count),
    comments: commentsIn(node['comments']),
    reviews: nodesIn(node['reviews']).flatMap((review) => reviewIn(review) ?? []),
    threads: threads.flatMap((thread) => threadIn(thread) ?? []),
  };
}

const CONCLUSIONS: Record<string, PullCheck['state']> = {
  ...{ SUCCESS: 'success', NEUTRAL: 'success', SKIPPED: 'success' },
  ...{ FAILURE: 'failure', TIMED_OUT: 'failure', STARTUP_FAILURE: 'failure', ACTION_REQUIRED: 'failure' },
};

function checkIn(node: Reply): PullCheck | null {
  const name = textIn(node['name']) ?? textIn(node['context']);
  if (name === null) return null;
  const conclusion = textIn(node['conclusion']);
  const going = textIn(node['status']) ? 'pending' : (CHECKS[String(node['state'])] ?? null);
  const state = conclusion === null ? going : (CONCLUSIONS[conclusion] ?? null);
  return { name, state, url: textIn(node['detailsUrl']) ?? textIn(node['targetUrl']) ?? '' };
}

const unlistedIn = (connection: unknown): number =>
  Math.max(0, (numberIn(objectIn(connection)['totalCount']) ?? 0) - nodesIn(connection).length);

function commentsIn(connection: unknown): PullComment[] {
  return nodesIn(connection).flatMap((node) => {
    const id = textIn(node['id']);
    if (id === null) return [];
    const text = (name: string) => textIn(node[name]) ?? '';
    return {
      id,
      databaseId: Number(node['fullDatabaseId'] ?? 0),
      author: personIn(node['author']),
      body: text('body'),
      createdAt: text('createdAt'),
      url: text('url'),
      viewerDidAuthor: node['viewerDidAuthor'] === true,
    };
  });
}

function reviewIn(node: Reply): PullReview | null {
  const id = textIn(node['id']);
  if (id === null) return null;
  const text = (name: string) => textIn(node[name]) ?? '';
  const state = VERDICTS[text('state')] ?? 'commented';
  return {
    id,
    author: personIn(node['author']),
    state,
    body: text('body'),
    submittedAt: text('submittedAt'),
    url: text('url'),
  };
}

function threadIn(node: Reply): PullThread | null {
  const id = textIn(node['id']);
  const first = commentsIn(node['comments']);
  const newest = commentsIn(node['newest']).filter((comment) => !first.some(({ id }) => id === comment.id));
  const comments = [...first, ...newest];
  if (id === null || comments.length === 0) return null;
  return {
    id,
    path: textIn(node['path']) ?? '',
    line: numberIn(node['line']),
    startLine: numberIn(node['startLine']),
    side: node['diffSide'] === 'LEFT' ? 'LEFT' : 'RIGHT',
    resolved: node['isResolved'] === true,
    outdated: node['isOutdated'] === true,
    diffHunk: textIn(nodesIn(node['comments'])[0]?.['diffHunk']) ?? '',
    viewerCanResolve: node['viewerCanResolve'] === true,
    comments,
  };
}

const headIn = ({ body }: ApiAnswer): string | null =>
  textIn(objectIn(objectIn(objectIn(body['data'])['repository'])['pullRequest'])['headRefOid']);

/** The commit in which a file was listed; one that was deleted is not in it. */
const commitOf = (entry: Reply): string | null =>
  entry['status'] === 'removed'
    ? null
    : (/[?&]ref=([0-9a-f]{40,})$/.exec(textIn(entry['contents_url']) ?? '')?.[1] ?? null);

const STATUSES = ['added', 'removed', 'modified', 'renamed', 'copied', 'changed'] as const;

function fileIn(entry: Reply): PullFile | null {
  const path = textIn(entry['filename']);
  if (path === null) return null;
  return {
    path,
    previousPath: textIn(entry['previous_filename']),
    status: STATUSES.find((status) => status === entry['status']) ?? 'modified',
    additions: numberIn(entry['additions']) ?? 0,
    deletions: numberIn(entry['deletions']) ?? 0,
    patch: textIn(entry['patch']),
    sha: textIn(entry['sha']) ?? '',
  };
}
