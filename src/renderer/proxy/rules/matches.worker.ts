/** Tries a pattern beside the page: an expression may take longer than anybody's patience. */
import { type Asked, matchesOf, type Pattern } from './matches.ts';

let requests: readonly Asked[] = [];

self.onmessage = ({ data }: MessageEvent<{ requests?: readonly Asked[]; pattern: Pattern }>) => {
  requests = data.requests ?? requests;
  self.postMessage(matchesOf(requests, data.pattern));
};

self.postMessage('ready');
