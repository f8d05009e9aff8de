import { createHash } from "node:crypto";
import type { RequestTimeout } from "../../http/request-timeout.ts";
import { isWrite, withRequestTimeout } from "../../http/request-timeout.ts";
import { discard, withHttpRetry } from "../../http/transient-http-retry.ts";
import { PullRequestError } from "./pull-request-error.ts";
import type { GithubRateLimitError } from "./rate-limit.ts";
import { githubRateLimitResponse } from "./rate-limit.ts";

export const GH_API = "https://api.github.com";
const ACCEPT = "application/vnd.github+json";
const MAX_COOLDOWNS = 1_000;
const ERROR_DETAIL_LENGTH = 300;

export type GraphqlReply = { data: unknown; errors: { message?: string; type?: string }[] };

/** A repository as "owner/name", and whose eyes it is seen with. */
export type RepoAccess = { token: string; fullName: string };

type JsonRead = { token: string; path: string; stage: string; repeats?: boolean };
type JsonWrite = { token: string; path: string; body: object; action: string };

/** Speaks to GitHub with the token that each call brings. Only `githubFetch` sends a request again, or holds one back. */
export class GithubApi {
  readonly #url: string;
  /** The last refusal for each token, until GitHub takes requests with it again. */
  readonly #cooldowns = new Map<string, GithubRateLimitError>();

  constructor({ url = GH_API }: { url?: string } = {}) {
    this.#url = url;
  }

  /** One request that is repeated when it fails in passing, and not sent while GitHub wants none with that token. */
  githubFetch(path: string, { token, ...request }: RequestInit & { token: string }): Promise<Response> {
    const key = createHash("sha256").update(token).digest("hex");
    const attempt = async () => {
      const cooldown = this.#cooldowns.get(key);
      if (cooldown && cooldown.retryAt > Date.now()) throw cooldown;
      this.#cooldowns.delete(key);
      const reply = await this.send(path, { token, ...request });
      if (reply.status !== 403 && reply.status !== 429) return reply;
      const limit = githubRateLimitResponse(reply, await reply.clone().text(), Date.now());
      if (!limit) return reply;
      this.#hold(key, limit);
      await discard(reply);
      throw limit;
    };
    return withHttpRetry(attempt, { retryOnTransportThrow: !isWrite(request) });
  }

  /** One request, sent once. */
  send(path: string, { token, ...request }: RequestInit & { token: string }, timeout?: RequestTimeout) {
    const headers = { authorization: `Bearer ${token}`, accept: ACCEPT, ...(request.headers as object) };
    return fetch(this.#url + path, withRequestTimeout({ ...request, headers }, timeout));
  }

  /** Reads what is there. With `repeats` it goes by `githubFetch`. */
  async ghGetJson({ token, path, stage, repeats = false }: JsonRead): Promise<unknown> {
    const reply = await (repeats ? this.githubFetch(path, { token }) : this.send(path, { token }));
    if (reply.ok) return reply.json();
    const body = await bodyText(reply);
    throw githubRateLimitResponse(reply, body, Date.now()) ?? new PullRequestError(stage, reply, body);
  }

  /** Writes something, once. Gives null when GitHub did so and told nothing of it. */
  async ghPostJson({ token, path, body, action }: JsonWrite): Promise<unknown> {
    const reply = await this.send(path, {
      token,
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
    });
    if (!reply.ok) throw await ghError(action, reply);
    // It is done, whatever GitHub says of it. A failure would have it done twice.
    return reply.json().catch(() => null);
  }

  /** Gives what GitHub could answer beside what it could not, as when one of many repositories is gone. */
  async ghGraphQLPartial(token: string, query: string, variables: object): Promise<GraphqlReply> {
    const reply = await this.send(
      "/graphql",
      {
        token,
        method: "POST",
        headers: { accept: "application/json", "content-type": "application/json" },
        body: JSON.stringify({ query, variables }),
      },
      { write: /^\s*mutation\b/.test(query) },
    );
    if (!reply.ok) throw await ghError("graphql", reply);
    const { data = null, errors } = (await reply.json()) as Partial<GraphqlReply>;
    // Here GitHub tells of its limit in a reply that is fine otherwise.
    if (errors?.some(({ type }) => type === "RATE_LIMITED"))
      throw githubRateLimitResponse({ status: 429, headers: reply.headers }, "", Date.now());
    return { data, errors: errors ?? [] };
  }

  /** Fails when GitHub could not answer all of it. */
  async ghGraphQL(token: string, query: string, variables: object): Promise<unknown> {
    const { data, errors } = await this.ghGraphQLPartial(token, query, variables);
    if (errors.length > 0) throw new Error(`GitHub GraphQL error: ${errors.map(({ message }) => message).join("; ")}`);
    return data ?? {};
  }

  #hold(key: string, limit: GithubRateLimitError): void {
    const now = Date.now();
    for (const [other, { retryAt }] of this.#cooldowns) if (retryAt <= now) this.#cooldowns.delete(other);
    const [oldest] = this.#cooldowns.keys();
    if (oldest && this.#cooldowns.size >= MAX_COOLDOWNS) this.#cooldowns.delete(oldest);
    this.#cooldowns.set(key, limit);
  }
}

export function splitRepo(fullName: string): { owner: string; name: string } {
  const [, owner, name] = /^([^/]*)\/(.*)$/s.exec(fullName) ?? [];
  if (owner === undefined || name === undefined) throw new Error(`Invalid repo full name: ${fullName}`);
  return { owner, name };
}

/** What can be read of it; nothing when it breaks off. */
function bodyText(reply: Response): Promise<string> {
  return reply.text().catch(() => "");
}

async function ghError(action: string, reply: Response): Promise<Error> {
  const body = await bodyText(reply);
  const limit = githubRateLimitResponse(reply, body, Date.now());
  return limit ?? new Error(`${action} failed (${reply.status}): ${body.slice(0, ERROR_DETAIL_LENGTH)}`);
}
