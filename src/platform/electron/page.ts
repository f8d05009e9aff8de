import type { PageLink, PagePort } from "../page.ts";
import { type Answer, readAnswer } from "./answers.ts";

/** A message port as pages have it; the shell adds the news of its end. */
export type PageMessagePort = {
  start(): void;
  close(): void;
  addEventListener(type: "message", listener: (event: { data: unknown }) => void): void;
  addEventListener(type: "close", listener: () => void): void;
};

/** What the shell gives the script of a sandboxed page. Its own declarations would bring all of Node's into the pages. */
export type PageShell = {
  contextBridge: { exposeInMainWorld(name: string, api: object): void };
  ipcRenderer: {
    invoke(channel: string, request: unknown): Promise<unknown>;
    on(channel: string, listener: (event: { ports: PageMessagePort[] }, data: unknown) => void): void;
  };
};

declare function require(name: "electron"): PageShell;

export function pageLink(): PageLink {
  const { contextBridge, ipcRenderer } = require("electron");
  return {
    invoke: async (channel, request) => readAnswer((await ipcRenderer.invoke(channel, request)) as Answer),
    onStreamPort(channel, listener) {
      // The event would give its holder the whole channel to main.
      ipcRenderer.on(channel, ({ ports: [port] }, announcement) => listener(announcement, port && pagePort(port)));
    },
    // Values are copied on their way to the page and back. Functions become stand-ins there, also those in arguments.
    expose: (name, api) => contextBridge.exposeInMainWorld(name, api),
  };
}

function pagePort(port: PageMessagePort): PagePort {
  return {
    start: () => port.start(),
    close: () => port.close(),
    onMessage: (listener) => port.addEventListener("message", ({ data }) => listener(data)),
    onClose: (listener) => port.addEventListener("close", () => listener()),
  };
}
