import { followingHost, reachedBy } from '../../shared/host-line.ts';
import type { Flow } from '../../shared/proxy.ts';

/** A request or a response as it is typed. */
export type ComposeDraft = {
  method: string;
  url: string;
  status: number;
  /** One on each line. */
  headers: string;
  body: string;
  /** The body is no text, or not all of it is here: it is not shown, and goes on as it came. */
  binary: boolean;
  /** Not all of the body was kept: it goes on while it is held, and cannot be sent again. */
  cut: boolean;
};

export type Side = 'request' | 'response';
/** An app waits for it, or did; else it is a request of one's own. */
type Standing = 'held' | 'left' | 'own';

export const emptyDraft = (): ComposeDraft => ({
  method: 'GET',
  url: 'https://',
  status: 200,
  headers: '',
  body: '',
  binary: false,
  cut: false,
});

export type PackedRequest = Pick<RequestDraft, 'flowId' | 'side' | 'standing' | 'filled' | 'text' | 'listed'>;

const HOST = /^([ \t]*host[ \t]*:[ \t]*)(.*)$/gim;
const withHost = (headers: string, before: string, now: string): string =>
  headers.replace(HOST, (_, name: string, line: string) => name + followingHost(line, before, now));

/**
 * What somebody makes of a request. It lives until all that is typed in it was sent, or they throw it away; that its app
 * has left, its row was cleared or another request came in between takes nothing from it.
 */
export class RequestDraft {
  text: ComposeDraft = $state(emptyDraft());
  /** As it came, and after that as it was last sent. */
  #filled: ComposeDraft = $state.raw(emptyDraft());
  standing: Standing = $state('own');
  /** As it was held: a rule may have led it elsewhere than its address says. */
  listed: Pick<Flow, 'url' | 'remote'>;
  /** Somebody has let it go; nobody has answered yet. */
  isOnItsWay = false;

  /** @param flowId the request it was made from; null for a new one */
  constructor(
    readonly flowId: number | null,
    readonly side: Side,
    filled: ComposeDraft,
    standing: Standing = 'own',
    { url, remote }: RequestDraft['listed'] = { url: filled.url, remote: null },
  ) {
    this.listed = { url, remote };
    this.text = { ...filled };
    this.#filled = filled;
    this.standing = standing;
  }

  /** For a page that begins anew. */
  packed(): PackedRequest {
    const { flowId, side, standing, filled, listed } = this;
    return { flowId, side, standing, filled, listed, text: { ...this.text } };
  }

  static unpacked({ flowId, side, standing, filled, text, listed }: PackedRequest): RequestDraft {
    const draft = new RequestDraft(flowId, side, filled, standing, listed);
    draft.text = text;
    return draft;
  }

  get filled(): ComposeDraft {
    return this.#filled;
  }

  get isTyped(): boolean {
    const fields = Object.keys(this.#filled) as (keyof ComposeDraft)[];
    return fields.some((field) => this.text[field] !== this.#filled[field]);
  }

  /** Another address is typed. The Host line goes along in sight: as it stands there it is sent. */
  readdress(url: string): void {
    const { text, listed } = this;
    text.headers = withHost(text.headers, reachedBy(text.url, listed), reachedBy(url, listed));
    text.url = url;
  }

  /** Its app waits no longer. Sent again it goes by its address, and meets the rules of that moment. */
  leave(): void {
    const alone = ({ headers, url }: ComposeDraft) => withHost(headers, reachedBy(url, this.listed), url);
    this.#filled = { ...this.#filled, headers: alone(this.#filled) };
    this.text.headers = alone(this.text);
    this.listed = { ...this.listed, remote: null };
    this.standing = 'left';
  }

  /** Until now; what was typed since is still to be sent. */
  settle(sent: ComposeDraft): void {
    this.#filled = sent;
  }
}
