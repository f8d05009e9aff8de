import { shellSingleQuote } from "../identifiers.ts";
import { CONSOLE_FETCH_LIMIT } from "./console-shared.ts";
import { decodeComponent, parseServerUrl } from "./server-url.ts";

export interface MysqlConnection {
  host: string;
  port: number;
  user: string;
  password: string;
  /** Empty when none is selected. */
  database: string;
}

/**
 * Each script begins with it. A server goes on with a statement whose client was ended, so it has to know the limit itself.
 * The two engines name it differently, and each skips the other's.
 */
export const MYSQL_TIME_LIMIT =
  "SET /*M!100100 max_statement_time = 30, */ /*!50708 max_execution_time = 30000, */ @tarn_limited = TRUE;";

export function parseMysqlUrl(url: string): MysqlConnection {
  const { host, port, user, password, path } = parseServerUrl("MySQL", url, 3306);
  return {
    host,
    port,
    user: user || "root",
    password,
    database: decodeComponent(path),
  };
}

/** Prints one line for each row, as it is. */
export function mysqlArgv(connection: MysqlConnection): string[] {
  return clientArgv(connection, `exec "$MYSQL_BIN" $FLAGS --batch --raw --skip-column-names`);
}

/** A statement's own LIMIT may give more rows than the console shows. */
const SHOWN_ROWS = `NR <= ${CONSOLE_FETCH_LIMIT + 1}`;
/** How many lines a write printed, and the last of them. */
const END_OF_WRITE = "{ last = $0 } END { print NR; print last }";

/** What of a statement's output the console reads. */
export type MysqlOutput = "rows" | "count" | "both";
const FILTERS: Record<MysqlOutput, string> = {
  rows: SHOWN_ROWS,
  count: END_OF_WRITE,
  both: `${SHOWN_ROWS} { print } ${END_OF_WRITE}`,
};

/**
 * Prints the names of the columns and then the rows, with tabs between the cells. The client runs none of its own commands,
 * which reach the workspace's shell.
 */
export function mysqlConsoleArgv(connection: MysqlConnection, output: MysqlOutput): string[] {
  const client = `"$MYSQL_BIN" $FLAGS --batch --binary-mode --loose-binary-as-hex`;
  return clientArgv(connection, client, ` | awk '${FILTERS[output]}'`);
}

function clientArgv({ host, port, user, password, database }: MysqlConnection, client: string, rest = ""): string[] {
  const target = [
    "--default-character-set=utf8mb4",
    "--connect-timeout=10",
    // One of the clients takes "localhost" for a socket of its own machine, whatever the port.
    "--protocol=TCP",
    `-h ${shellSingleQuote(host)}`,
    `-P ${port}`,
    `-u ${shellSingleQuote(user)}`,
    ...(database === "" ? [] : [`--database=${shellSingleQuote(database)}`]),
  ];
  const script = `set -euo pipefail
export MYSQL_PWD=${shellSingleQuote(password)}
if ! command -v mysql >/dev/null && ! command -v mariadb >/dev/null; then
  nix-env -iA nixpkgs.mariadb.client >/dev/null 2>&1 || nix-env -iA nixpkgs.mariadb >/dev/null 2>&1 || true
  hash -r
fi
MYSQL_BIN=$(command -v mariadb || command -v mysql || true)
if [ -z "$MYSQL_BIN" ]; then
  echo "the mysql client is not available in this workspace and could not be installed." >&2
  exit 127
fi
FLAGS=
# MariaDB's client refuses the certificate that a server made for itself, and prints a failed statement before its error.
case "$MYSQL_BIN $([ "\${MYSQL_BIN##*/}" = mariadb ] || "$MYSQL_BIN" --version)" in
  */mariadb\\ * | *MariaDB*) FLAGS="--skip-ssl-verify-server-cert --loose-skip-print-query-on-error" ;;
esac
${client} ${target.join(" ")}${rest}`;
  return ["bash", "-lc", script];
}
