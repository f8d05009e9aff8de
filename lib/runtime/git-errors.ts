/** What came of a git command that talks to a remote. */
export type GitExitClass =
  "ok" | "auth_failed" | "not_found" | "network" | "workflow_permission" | "non_fast_forward" | "nonzero";

/** The first sign that is found decides. */
const SIGNS: [GitExitClass, RegExp][] = [
  ["auth_failed", /authentication failed|http basic: access denied|bad credentials|host key verification failed/i],
  ["auth_failed", /401 unauthorized|403 forbidden|error: 40[13]|invalid username or (password|token)/i],
  ["auth_failed", /permission denied \((publickey|password|keyboard-interactive)/i],
  ["not_found", /404 not found|error: 404|repository not found/i],
  ["network", /could not resolve host|connection (refused|timed out|reset by peer)|network is unreachable/i],
  ["network", /requested url returned error: 5\d\d|rpc failed|transfer closed|early eof|gnutls_handshake/i],
  ["network", /fetch-pack: unexpected disconnect/i],
  // The trouble is the remote's own.
  ["network", /\[remote rejected\].*\((internal server error|service unavailable|bad gateway|gateway time-?out)\)/i],
  ["network", /remote:\s*(internal server error|service unavailable|bad gateway)/i],
  ["workflow_permission", /refusing to allow.*workflow|workflow.*refusing to allow/is],
  ["non_fast_forward", /non-fast-forward|fetch first|stale info/i],
];

/** Judges an ended command by its exit code, which is null when it was stopped, and by all that it said. */
export function classifyGitExit(exitCode: number | null, text: string): GitExitClass {
  if (exitCode === 0) return "ok";
  return SIGNS.find(([, sign]) => sign.test(text))?.[0] ?? "nonzero";
}

/** Whether git needed a login that it was not able to ask for. */
export function gitCouldNotPromptForLogin(text: string): boolean {
  return /terminal prompts disabled|could not read (username|password)|unable to get password|credential helper .* told us to quit/i.test(
    text,
  );
}
