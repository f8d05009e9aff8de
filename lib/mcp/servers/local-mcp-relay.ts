/*
 * Relays one server's tools over stdio, as the environment variables say.
 */
import { relayServer } from "./relay-server.ts";
import { serveStdio } from "./serve-stdio.ts";

serveStdio(relayServer(process.env));
