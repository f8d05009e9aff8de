import { shellSingleQuote } from "../identifiers.ts";
import { DbQueryError } from "../query-error.ts";
import { parseServerUrl } from "./server-url.ts";
import type { DbOp } from "./types.ts";

/** The most keys of which one walk tells. */
export const REDIS_MAX_KEYS = 200_000;

/** Runs scripts that drive redis-cli. They have these functions: */
export interface RedisClient {
  /**
   * `cli` reads commands, one on each line, and prints each reply as a line of JSON.
   * `scan <pattern> [count] [expression…]` prints so many keys at most that match them all, sorted, each on a line and
   * quoted.
   */
  script(body: string, stdin?: string): DbOp;
}

export function redisClient(url: string): RedisClient {
  const { scheme, host, port, user, password, path } = parseServerUrl("Redis", url.trim(), 6379);
  if (scheme !== "redis" && scheme !== "rediss") {
    throw new DbQueryError(`That is not a Redis connection URL: ${JSON.stringify(withoutPassword(url))}`);
  }
  if (!/^\d*$/.test(path) || Number(path) > 255) {
    const named = JSON.stringify(path);
    throw new DbQueryError(`That Redis connection URL names no database this client can select: ${named}`);
  }
  const cli = [
    `redis-cli -h ${shellSingleQuote(host)} -p ${port}`,
    ...(Number(path) === 0 ? [] : [`-n ${Number(path)}`]),
    ...(user === "" ? [] : [`--user ${shellSingleQuote(user)}`]),
    ...(scheme === "rediss" ? ["--tls"] : []),
  ].join(" ");
  const header = `set -euo pipefail
${password === "" ? "" : `export REDISCLI_AUTH=${shellSingleQuote(password)}`}
command -v redis-cli >/dev/null || { nix-env -iA nixpkgs.redis >/dev/null 2>&1 || true; hash -r; }
command -v redis-cli >/dev/null || {
  echo "redis-cli is not available in this workspace and could not be installed." >&2
  exit 127
}
# Without a server, or with a wrong password, the client prints nothing and ends well. Some users may only not ask.
answer=$(${cli} PING </dev/null 2>&1) || true
case "$answer" in *PONG* | *NOPERM*) ;; *) echo "$answer" >&2; exit 1 ;; esac
cli() { ${cli} --json; }
matching() {
  if [ $# -eq 0 ]; then cat || true; return; fi
  # Nothing found is no failure.
  { LC_ALL=C grep -E -e "$1" || true; } | matching "\${@:2}"
}
scan() {
  # Older clients refuse the option.
  local step=; case "$(redis-cli --help 2>&1)" in *--count*) step="--count 1000" ;; esac
  # The client is stopped when enough keys are read. The server may give a key twice.
  { ${cli} --no-raw --scan --pattern "$1" $step || [ $? -gt 128 ]; } | matching "\${@:3}" | head -n "\${2:-${REDIS_MAX_KEYS}}" | LC_ALL=C sort -u
}`;
  return {
    script: (body, stdin = "") => ({ argv: ["bash", "-lc", `${header}\n${body}`], stdin }),
  };
}

function withoutPassword(url: string): string {
  const shown = new URL(url);
  shown.password = "";
  return shown.href;
}

/** Prints these commands for `cli`. */
export function redisPrintf(commands: readonly string[]): string {
  return `printf '%s\\n' ${commands.map(shellSingleQuote).join(" ")}`;
}
