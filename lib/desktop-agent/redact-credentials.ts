const OMITTED = "[credential omitted]";
const KEY_WORD = String.raw`(?:password|secret|token|api[_-]?key)\w*`;

const RULES: readonly [RegExp, string][] = [
  // A text that was cut can hold one end of a key only.
  [/-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z0-9 ]*PRIVATE KEY-----|$)/g, "[private key omitted]"],
  [/^[\s\S]*-----END [A-Z0-9 ]*PRIVATE KEY-----/, "[private key omitted]"],
  [new RegExp(String.raw`(${KEY_WORD}["']?[ \t]*[:=][ \t]*)(["'])(?:\\.|(?!\2).)*(?:\2|$)`, "gim"), `$1"${OMITTED}"`],
  [/^([A-Z0-9_]*(?:PASSWORD|SECRET|TOKEN|API_KEY)[A-Z0-9_]*[ \t]*[:=]).*$/gm, `$1${OMITTED}`],
  [/([a-z][a-z0-9+.-]*:\/\/[^\s/:@]*:)[^\s/]+@/gi, `$1${OMITTED}@`],
  // Before the next rule, which would take the word "Bearer" for the value.
  [/\b(Bearer )\S+/gi, "$1[REDACTED]"],
  [new RegExp(String.raw`(${KEY_WORD}["']?[ \t]*[:=][ \t]*)(?!\[credential omitted\])[^\s"']+`, "gi"), "$1[REDACTED]"],
];

/** Takes passwords, keys and tokens out of a program's output. */
export function redactCredentials(text: string): string {
  return RULES.reduce((rest, [pattern, replacement]) => rest.replace(pattern, replacement), text);
}
