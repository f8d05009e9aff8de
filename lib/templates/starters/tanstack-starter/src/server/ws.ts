// Tells open pages that something changed. They then ask for what they may see, so nothing private passes here.
import { createServer } from "node:http";
import { Client } from "pg";
import { WebSocketServer } from "ws";

const server = createServer((_request, response) => response.end("ok"));
const pages = new WebSocketServer({ server });

const listener = new Client({ connectionString: process.env.DATABASE_URL });
await listener.connect();
listener.on("notification", () => {
  for (const page of pages.clients) page.send("changed");
});
listener.on("error", (error) => {
  console.error(error);
  process.exit(1);
});
await listener.query("LISTEN changes");

const port = Number(process.env.PORT || 3001);
server.listen(port, "0.0.0.0", () => console.log(`Open pages can listen on port ${port}.`));
