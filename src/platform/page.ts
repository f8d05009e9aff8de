/** The page's end of a message channel. Messages wait until `start`. */
export type PagePort = {
  start(): void;
  close(): void;
  onMessage(listener: (data: unknown) => void): void;
  onClose(listener: () => void): void;
};

/** A page's only road to main, as its bridge script gets it from the desktop. */
export type PageLink = {
  invoke(channel: string, request: unknown): Promise<unknown>;
  /** Hears what main posts to the page on the channel, with the first port that came along. */
  onStreamPort(channel: string, listener: (announcement: unknown, port: PagePort | undefined) => void): void;
  /** Gives the object to the page's own scripts, which get nothing else of the link. */
  expose(name: string, api: object): void;
};
