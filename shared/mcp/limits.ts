/** The longest fields of MCP servers and their credentials, in characters. */
export const MCP_LIMITS = {
  name: 80,
  description: 240,
  url: 2_000,
  typeId: 80,
  /** How many parts the command of a local server has: the program and its arguments. */
  commandParts: 40,
  commandPart: 300,
  envName: 80,
  /** A token, the value of a header, or the value of an environment variable. */
  secret: 20_000,
  /** All credentials of one connection together, sealed, in base64. */
  ciphertext: 200_000,
} as const;

export const MCP_ENV_NAME = /^[A-Za-z_][A-Za-z0-9_]*$/;
/** A token of HTTP. */
export const MCP_HEADER_NAME = /^[A-Za-z0-9!#$%&'*+\-.^_`|~]+$/;
