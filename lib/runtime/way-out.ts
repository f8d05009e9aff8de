import type { Agent, Dispatcher } from "undici";
import { isPublicServer } from "../network/public-address.ts";
import { trustExtraCertificates } from "./extra-certificates.ts";
import { networkEnvironment } from "./network-environment.ts";

/**
 * Has this process's requests leave the network as the person's shell says: by its proxy, and trusting its certificates.
 * Node looks for both only while it starts, when that may not be known yet.
 */
export async function takeWayOut(env: NodeJS.ProcessEnv): Promise<void> {
  trustExtraCertificates(env);
  if (!proxiesOf(env)) return;
  const { setGlobalDispatcher } = await import("undici");
  setGlobalDispatcher(await openWayOut({}, env));
}

/** For requests with limits of their own, which take the same way. */
export async function openWayOut(limits: Agent.Options, env: NodeJS.ProcessEnv = process.env): Promise<Dispatcher> {
  const { Agent, EnvHttpProxyAgent } = await import("undici");
  const proxies = proxiesOf(env);
  if (!proxies) return new Agent(limits);
  try {
    const direct = new Agent(limits);
    // Model servers at home or in the office lie on this side of the proxy, and few people name them in NO_PROXY.
    return new EnvHttpProxyAgent({ ...limits, ...proxies }).compose(
      (dispatch) => (request, handler) =>
        isPublicServer(String(request.origin)) ? dispatch(request, handler) : direct.dispatch(request, handler),
    );
  } catch (error) {
    process.emitWarning(`The proxy of HTTPS_PROXY or HTTP_PROXY can't be used: ${error}`);
    return new Agent(limits);
  }
}

function proxiesOf(env: NodeJS.ProcessEnv) {
  const network = networkEnvironment(env);
  const addressOf = (name: string) => {
    const named = network[name] ?? network[name.toUpperCase()] ?? "";
    // Other programs take it without its scheme, too.
    return named === "" || named.includes("://") ? named : `http://${named}`;
  };
  const [httpProxy, httpsProxy] = [addressOf("http_proxy"), addressOf("https_proxy")];
  if (httpProxy === "" && httpsProxy === "") return null;
  return { httpProxy, httpsProxy, noProxy: network["no_proxy"] ?? network["NO_PROXY"] ?? "" };
}
