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
  /** Gets what the server writes for its developers. Without it that is dropped. */
  hear?: (text: string) => void;
};

/** More than this in one use is no listing and no answer that an agent could read, in bytes. */
export const MAX_RECEIVED = 10 * 1_024 * 1_024;

/** The server answered, but not as one that can be used. Its own words are those of a protocol. */
export class NotServed extends Error {
  /** What it answered over HTTP. */
  readonly status: number;

  constructor(status: number) {
    super(
      status === 401
        ? "The server does not accept the sign-in. Connect it again."
        : status === 403
          ? "The server refused access."
          : "A web page answers at this address, and no MCP server.",
    );
    this.status = status;
  }
}

export class TooMuchReceived extends Error {
  constructor() {
    super("The server sent more than 10 MB.");
  }
}
