/*
 * Takes a person through an OAuth sign-in to an MCP server, from finding the provider to a stored
 * and tested connection. Starting one opens a local callback listener, registers a client and
 * gives the address of the provider's page; the browser's visit to the listener then exchanges the
 * code, seals the tokens and stores them. Visits, cancelling, expiry and closing all meet in the
 * flow's `waits`, which moves from browser to tokens to tools and is null at the end. Code that
 * resumes after an await has to look at it again, since the flow may have ended meanwhile.
 */
import { randomUUID } from "node:crypto";
import type { McpConnectResult } from "#ipc/mcp.ts";
import { localRemoteMcpUrl, resolveMcpOAuthServerUrl } from "#lib/mcp/connect-rules.ts";
import { customMcpDescription } from "#lib/mcp/custom-types.ts";
import type { McpOAuthMetadata } from "#lib/mcp/oauth/discovery.ts";
import { exchangesCodesAt, fetchOAuthMetadata } from "#lib/mcp/oauth/discovery.ts";
import type { McpOAuthClient } from "#lib/mcp/oauth/sign-in-requests.ts";
import {
  buildAuthorizationUrl,
  exchangeAuthorizationCode,
  generatePkce,
  registerClient,
  resolveMcpOAuthScopes,
} from "#lib/mcp/oauth/sign-in-requests.ts";
import { getFallbackMcpIntegrationType } from "#lib/mcp/presets.ts";
import { cutText } from "#shared/cut-text.ts";
import { McpRefused } from "#shared/mcp/refused.ts";
import { TimeLimit } from "#shared/time-limit.ts";
import { unlessAborted } from "#shared/waiting.ts";
import type { CallbackPage } from "./callback-listener.ts";
import { CallbackListener } from "./callback-listener.ts";
import type { McpSignInInput, McpSignInTarget } from "./connect-inputs.ts";
import type { DeviceMcp } from "./device/device-mcp.ts";

/**
 * Ten minutes, counted from when the provider's page is ready until the connection is about to be
 * stored.
 */
const MCP_OAUTH_FLOW_TTL_MS = 600_000;
/** Whoever asks late still learns how it went. */
const FINISHED_FLOW_KEEP_MS = 60_000;
/** In this time the page of the last visit arrives. */
const LISTENER_CLOSE_DELAY_MS = 200;
/**
 * The provider writes these texts and could make them any length.
 */
const MAX_MESSAGE = 300;
const MAX_ISSUER = 100;

const CANCELLED = "The sign-in was cancelled.";
const CLOSED = "Tarnwick closed before the sign-in finished.";

/** The server to connect. One without an id is added once the person has signed in. */
type Target = { typeId: string; name: string } | { typeId: null; name: string; description: string };

/** One sign-in, from the provider's page to the stored connection. */
type Flow = {
  /**
   * Serves as the OAuth state too, which ties a visit to this flow.
   */
  id: string;
  target: Target;
  serverUrl: string;
  metadata: McpOAuthMetadata;
  client: McpOAuthClient;
  /**
   * Stays here until the code is exchanged. The page's address carries only the challenge made
   * from it, so a code alone is not enough to get tokens.
   */
  codeVerifier: string;
  listener: CallbackListener;
  /** What it waits for: the browser, then the provider's tokens, then the server's tools, and then nothing more. */
  waits: "browser" | "tokens" | "tools" | null;
  /**
   * Settled once, by `#finish`.
   */
  outcome: PromiseWithResolvers<McpConnectResult>;
  expiry: TimeLimit;
};

type StartedSignIn = {
  flowId: string;
  /** The provider's page, for the person to open. */
  url: string;
  /** Who gets into their account, where that page belongs to somebody else as far as is known. */
  stranger: string | null;
};

type SignInOptions = {
  mcp: DeviceMcp;
  fetch?: typeof fetch | undefined;
  ttlMs?: number | undefined;
};

/** Signs the person in to outside MCP servers, in their own browser. */
export class LocalMcpOAuth {
  readonly #mcp: DeviceMcp;
  readonly #fetch: typeof fetch;
  readonly #ttlMs: number;
  /**
   * Holds finished flows too, for a while, so presence here does not mean that a sign-in is still
   * going on.
   */
  readonly #flows = new Map<string, Flow>();
  /** Sign-ins whose page is not ready yet. */
  readonly #starting = new Set<{ typeId: string | null; cancelled: AbortController }>();
  /** A provider that does not answer holds up no close. */
  readonly #closed = new AbortController();

  constructor(options: SignInOptions) {
    this.#mcp = options.mcp;
    this.#fetch = options.fetch ?? fetch;
    this.#ttlMs = options.ttlMs ?? MCP_OAUTH_FLOW_TTL_MS;
  }

  async start(input: McpSignInInput): Promise<StartedSignIn> {
    // A null id stands for a new server, here as in a flow's target, so that `cancel` can compare
    // both alike.
    const attempt = { typeId: "custom" in input ? null : input.typeId, cancelled: new AbortController() };
    this.#starting.add(attempt);
    const started = this.#start(input);
    const stop = AbortSignal.any([this.#closed.signal, attempt.cancelled.signal]);
    try {
      return await unlessAborted(started, stop, () => {
        // Nobody opens its page any more.
        started.then(
          ({ flowId }) => this.#finish(this.#flows.get(flowId)!, new McpRefused(CANCELLED)),
          () => {},
        );
        // Both signals may have fired by now; a close is then the reason given.
        throw new McpRefused(this.#closed.signal.aborted ? CLOSED : CANCELLED);
      });
    } finally {
      this.#starting.delete(attempt);
    }
  }

  /** Gives the connection once the person has signed in. */
  async wait(flowId: string): Promise<McpConnectResult> {
    const flow = this.#flows.get(flowId);
    if (!flow) throw new McpRefused("That sign-in is not in progress. Try again.");
    return flow.outcome.promise;
  }

  /**
   * Ends the sign-ins to a known server, or those to new ones, and tells how many there were. One whose connection is
   * stored goes on: told that it was cancelled, the person would not know what agents can use.
   */
  cancel(target: McpSignInTarget): number {
    const typeId = "typeId" in target ? target.typeId : null;
    // A flow that waits for tools has its connection stored already, and one that waits for
    // nothing has ended, so neither is cancelled or counted.
    const cancelled = [...this.#flows.values()].filter(
      ({ target: { typeId: id }, waits }) => id === typeId && (waits === "browser" || waits === "tokens"),
    );
    for (const flow of cancelled) this.#finish(flow, new McpRefused(CANCELLED));
    const starting = [...this.#starting].filter((attempt) => attempt.typeId === typeId);
    // The attempt has no flow to end yet. Aborting makes `start` reject, and a flow that still
    // comes of it is finished there.
    for (const attempt of starting) attempt.cancelled.abort();
    return cancelled.length + starting.length;
  }

  close(): void {
    this.#closed.abort();
    for (const flow of this.#flows.values()) {
      this.#finish(flow, new McpRefused(CLOSED));
    }
    // A visit that arrives before its listener closes now finds no flow and is told that the
    // sign-in is over.
    this.#flows.clear();
  }

  async #start(input: McpSignInInput): Promise<StartedSignIn> {
    if ("custom" in input) {
      const { name, description, mcpServerUrl } = input.custom;
      // No credential exists yet, but the tokens will be sent to this address, so it is checked as
      // one that gets them.
      const serverUrl = localRemoteMcpUrl(mcpServerUrl, { hasCredential: true });
      const metadata = await fetchOAuthMetadata(serverUrl, this.#fetch);
      const target = { typeId: null, name, description: customMcpDescription(name, description) };
      return this.#open({ target, serverUrl, metadata }, []);
    }
    const type = this.#mcp.type(input.typeId);
    if (!type) throw new McpRefused(`Unknown MCP integration type: ${input.typeId}`);
    if (type.unavailableReason) throw new McpRefused(type.unavailableReason);
    const { id: typeId, name } = type;
    const serverUrl = resolveMcpOAuthServerUrl(type, input.instanceUrl);
    // Where the person runs the service themselves, a failure most likely means a mistyped address
    // or a server that is switched off, so the message points there. Other types keep the original
    // error.
    const metadata = await fetchOAuthMetadata(serverUrl, this.#fetch).catch((error) => {
      if (!type.remoteInstancePath) throw error;
      throw new McpRefused(
        `Could not find ${name}'s MCP server at ${serverUrl}. Check the URL and that its MCP server is enabled.`,
      );
    });
    const scopes = await resolveMcpOAuthScopes(getFallbackMcpIntegrationType(typeId), serverUrl, this.#fetch);
    return this.#open({ target: { typeId, name }, serverUrl, metadata }, scopes);
  }

  async #open(
    place: Pick<Flow, "metadata" | "serverUrl" | "target">,
    scopes: readonly string[],
  ): Promise<StartedSignIn> {
    // Made before the listener, whose callback needs it to find the flow.
    const id = randomUUID();
    const { authorizationEndpoint, tokenEndpoint } = place.metadata;
    // Asks whether the origin of the sign-in page is known to have its codes exchanged at this
    // token endpoint. If not, the endpoint's host is reported as the stranger. This comes before
    // the listener opens, so a failure leaves nothing to close.
    const isOne = await exchangesCodesAt(tokenEndpoint, new URL(authorizationEndpoint).origin, this.#fetch);
    // Opened before the client is registered, because the registration has to name the listener's
    // address.
    const listener = await CallbackListener.open((query) => this.#visited(id, query));
    try {
      const { redirectUri } = listener;
      const client = await registerClient(place.metadata, { redirectUri, scopes }, this.#fetch);
      const { codeVerifier, codeChallenge } = generatePkce();
      const url = buildAuthorizationUrl({
        endpoint: authorizationEndpoint,
        clientId: client.clientId,
        redirectUri,
        state: id,
        codeChallenge,
        scopes,
        resource: place.serverUrl,
      });
      const flow: Flow = {
        ...place,
        id,
        client,
        codeVerifier,
        listener,
        waits: "browser",
        outcome: Promise.withResolvers(),
        expiry: new TimeLimit(this.#ttlMs, () =>
          this.#finish(flow, new McpRefused("The sign-in was not finished in time. Try again.")),
        ).unref(),
      };
      // Perhaps nobody waits for it.
      flow.outcome.promise.catch(() => {});
      // Only now can a visit find the flow. From here on `#finish` is what closes the listener.
      this.#flows.set(id, flow);
      return { flowId: id, url, stranger: isOne ? null : new URL(tokenEndpoint).host };
    } catch (error) {
      // No flow owns the listener yet, so nobody else would close it.
      listener.close();
      throw error;
    }
  }

  /** The browser came back. Gives the page that it shows. */
  async #visited(id: string, query: URLSearchParams): Promise<CallbackPage> {
    const flow = this.#flows.get(id);
    // Covers an unknown or removed flow as well as one whose answer has already come, so that a
    // code is exchanged once only.
    if (flow?.waits !== "browser") {
      return {
        title: "This sign-in is over",
        body: "Start it again from Tarnwick → Settings → MCP.",
      };
    }
    // Any page can send a browser here.
    if (query.get("state") !== id) {
      // The flow is left waiting. Ending it would let an unrelated page stop a real sign-in.
      return {
        title: "Sign-in not recognized",
        body: "This page did not come from the sign-in Tarnwick started. Start it again from Settings → MCP.",
      };
    }
    const { name } = flow.target;
    const error = query.get("error");
    if (error) {
      // An empty description falls back to the error code, too.
      const reason = cutText(query.get("error_description") || error, MAX_MESSAGE);
      return this.#fail(flow, `${name} did not grant access: ${reason}`);
    }
    const code = query.get("code");
    if (!code) {
      const advice = "The provider sent no authorization code. Try again from Tarnwick.";
      return this.#fail(flow, `${name} sent no authorization code.`, advice);
    }
    // Set before anything is awaited, so that a second visit can't come in between and use the
    // code again.
    flow.waits = "tokens";
    try {
      return await this.#connect(flow, code, query.getAll("iss"));
    } catch (error) {
      // The flow was ended while this visit was under way, and the waiting caller has its reason
      // already.
      if (!flow.waits) return expired(name);
      return this.#fail(flow, error instanceof McpRefused ? error.message : unfinished(name, error));
    }
  }

  /** `issuers` are all who are said to have given the code: a hostile page can have put a name before the provider's. */
  async #connect(flow: Flow, code: string, issuers: readonly string[]): Promise<CallbackPage> {
    const { client, serverUrl, target } = flow;
    const { redirectUri } = flow.listener;
    const { tokenEndpoint } = flow.metadata;
    for (const issuer of issuers) {
      // Each named issuer has to pass before the code is sent anywhere. An answer that names none
      // goes straight on to the exchange.
      if (await exchangesCodesAt(tokenEndpoint, issuer, this.#fetch)) continue;
      throw new McpRefused(
        `The sign-in came from ${cutText(issuer, MAX_ISSUER)}, but was to go to ${new URL(tokenEndpoint).host}, which is not known there. Nothing was sent.`,
      );
    }
    const tokens = await exchangeAuthorizationCode(
      { ...client, tokenEndpoint, code, redirectUri, codeVerifier: flow.codeVerifier, resource: serverUrl },
      this.#fetch,
    );
    // The token endpoint and the client are sealed along with the tokens, since renewing them
    // later takes more than the tokens alone.
    const sealed = await this.#mcp.seal({
      kind: "remote",
      ...tokens,
      tokenEndpoint,
      ...client,
      redirectUri,
      serverUrl,
    });
    if (!sealed.ok) throw new McpRefused(sealed.reason);
    // It was cancelled, or took too long.
    if (!flow.waits) return expired(target.name);
    // Nothing is awaited between the check above and the storing below, so no cancelling or expiry
    // can fall between them. From here on `cancel` passes this flow by, and a slow listing of
    // tools can't make it expire.
    flow.waits = "tools";
    flow.expiry.stop();
    const result = await this.#mcp.connectResult(this.#store(flow, sealed.ciphertext));
    this.#finish(flow, result);
    return connected(target.name, result);
  }

  /** Gives the connection's id. */
  #store({ serverUrl, target }: Flow, ciphertext: string): string {
    const { store } = this.#mcp;
    const credential = { authMethod: "mcp_oauth" as const, ciphertext };
    // A known type gets its credential under its own id. A new server gets its type and its
    // connection together, so a sign-in that fails earlier leaves no type behind.
    if (target.typeId !== null) return store.store({ ...credential, typeId: target.typeId }).id;
    const type = {
      name: target.name,
      description: target.description,
      mcpConnectionType: "remote" as const,
      mcpServerUrl: serverUrl,
      mcpCommand: null,
    };
    return store.createCustom({ ...credential, type }).connection.id;
  }

  /**
   * The message goes to whoever waits for the outcome and the body to the browser's page; they
   * differ only where the caller gives both.
   */
  #fail(flow: Flow, message: string, body = message): CallbackPage {
    this.#finish(flow, new McpRefused(message));
    return notConnected(flow.target.name, body);
  }

  #finish(flow: Flow, outcome: McpConnectResult | McpRefused): void {
    // The first outcome wins. A result that arrives after a close, or an expiry after a failure,
    // changes nothing.
    if (!flow.waits) return;
    flow.waits = null;
    flow.expiry.stop();
    if (outcome instanceof McpRefused) flow.outcome.reject(outcome);
    else flow.outcome.resolve(outcome);
    // Neither timer keeps the process running by itself.
    setTimeout(() => this.#flows.delete(flow.id), FINISHED_FLOW_KEEP_MS).unref();
    setTimeout(() => flow.listener.close(), LISTENER_CLOSE_DELAY_MS).unref();
  }
}

function unfinished(name: string, error: unknown): string {
  const reason = error instanceof Error ? cutText(error.message, MAX_MESSAGE) : "";
  return `Could not finish signing in to ${name}: ${reason || "the token request failed."}`;
}

function connected(name: string, { test }: McpConnectResult): CallbackPage {
  // A failed test does not undo the connection: it is stored, so the page says connected and adds
  // what went wrong.
  if (test.ok) {
    return {
      title: `Tarnwick is connected to ${name}`,
      body: "You can close this tab and go back to Tarnwick.",
    };
  }
  return {
    title: `${name} is connected`,
    body: `${test.error} You can close this tab; Tarnwick shows the details.`,
  };
}

/**
 * Shown as well when the sign-in was cancelled while its tokens were on their way.
 */
function expired(name: string): CallbackPage {
  return notConnected(name, "The sign-in expired before it finished. Start it again from Tarnwick → Settings → MCP.");
}

function notConnected(name: string, body: string): CallbackPage {
  return { title: `${name} was not connected`, body };
}
