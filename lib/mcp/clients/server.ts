/** A server to list or call, with everything that this one use needs. */
export type McpServer = RemoteMcpServer | LocalMcpServer;

export type RemoteMcpServer = {
  type: "remote";
  url: string;
  accessToken?: string | undefined;
  headers?: Readonly<Record<string, string>> | undefined;
};

export type LocalMcpServer = {
  type: "local";
  /** The program, then its arguments. */
  command: readonly string[];
  environment: Readonly<Record<string, string>>;
  /** Values among them that no failure may repeat. */
  secrets?: readonly string[];
  cwd?: string;
};

/** More than this in one use is no listing and no answer that an agent could read, in bytes. */
export const MAX_RECEIVED = 10 * 1_024 * 1_024;

export class TooMuchReceived extends Error {
  constructor() {
    super("The server sent more than 10 MB.");
  }
}
