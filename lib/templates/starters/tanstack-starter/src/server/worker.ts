// Works through the background tasks: whenever one is announced, and once a minute in case an announcement was lost.
import { Client } from "pg";
import { database } from "./database.ts";

const listener = new Client({ connectionString: process.env.DATABASE_URL });
await listener.connect();
let work = Promise.resolve();
const wake = () => {
  work = work.then(doAll).catch((error) => console.error(error));
};
listener.on("notification", wake);
listener.on("error", (error) => {
  console.error(error);
  process.exit(1);
});
await listener.query("LISTEN tasks");
setInterval(wake, 60_000);
wake();
console.log("Waiting for tasks.");

async function doAll() {
  while (await doNext());
}

/** Does the oldest task and removes it. One that fails stays for the next time. */
async function doNext(): Promise<boolean> {
  const client = await database.connect();
  try {
    await client.query("BEGIN");
    const { rows } = await client.query(
      `DELETE FROM tasks WHERE id = (SELECT id FROM tasks ORDER BY id LIMIT 1 FOR UPDATE SKIP LOCKED)
       RETURNING note, (SELECT text FROM notes WHERE notes.id = note) AS text`,
    );
    const [task] = rows;
    if (task) {
      const words = task.text.split(/\s+/).filter(Boolean).length;
      await client.query("UPDATE notes SET words = $1 WHERE id = $2", [words, task.note]);
      await client.query("NOTIFY changes");
    }
    await client.query("COMMIT");
    return task !== undefined;
  } catch (error) {
    await client.query("ROLLBACK");
    throw error;
  } finally {
    client.release();
  }
}
