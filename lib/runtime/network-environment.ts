const PROXY_VARIABLES = ["HTTP_PROXY", "HTTPS_PROXY", "ALL_PROXY", "NO_PROXY"].flatMap((name) => [
  name,
  name.toLowerCase(),
]);

/** By which programs find their way out of a network: its proxies, and the certificates to trust there. */
export const NETWORK_VARIABLES: readonly string[] = [
  ...PROXY_VARIABLES,
  "SSL_CERT_FILE",
  "SSL_CERT_DIR",
  "CURL_CA_BUNDLE",
  "NODE_EXTRA_CA_CERTS",
  "CODEX_CA_CERTIFICATE",
];

/** Agents reach our tools there, which no proxy does. */
const THIS_MACHINE = ["127.0.0.1", "localhost"];

/** What an agent needs of the person's environment to reach its maker, and this machine beside. */
export function networkEnvironment(source: Readonly<Record<string, string | undefined>>): Record<string, string> {
  const passed = Object.fromEntries(
    NETWORK_VARIABLES.flatMap((name) => (source[name] ? [[name, source[name]] as const] : [])),
  );
  const direct = passed["no_proxy"] ?? passed["NO_PROXY"];
  // Alone, the star stands for every host.
  if (direct === "*" || !PROXY_VARIABLES.some((name) => passed[name])) return passed;
  const hosts = [...new Set([...(direct?.split(",") ?? []), ...THIS_MACHINE])].join(",");
  return { ...passed, NO_PROXY: hosts, no_proxy: hosts };
}
