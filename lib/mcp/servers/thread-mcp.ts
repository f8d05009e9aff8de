/*
 * Serves a thread's tools over stdio, with nobody to ask.
 */
import { serveStdio } from "./serve-stdio.ts";
import { threadServer } from "./thread-server.ts";

serveStdio(threadServer(process.env));
