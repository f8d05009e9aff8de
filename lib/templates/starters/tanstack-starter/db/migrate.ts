// Brings the database up to date. It can run again at any time.
import { getMigrations } from "better-auth/db/migration";
import { auth } from "../src/server/auth.ts";
import { database } from "../src/server/database.ts";

const { runMigrations } = await getMigrations(auth.options);
await runMigrations();
// The auth tables have to exist before this, because notes.owner refers to "user". IF NOT EXISTS
// lets a second run pass, but it also leaves an existing table as it is, so a column added here
// does not reach a database that already has the table.
await database.query(`
  CREATE TABLE IF NOT EXISTS notes (
    id integer GENERATED ALWAYS AS IDENTITY PRIMARY KEY,
    owner text NOT NULL REFERENCES "user" (id) ON DELETE CASCADE,
    text text NOT NULL,
    words integer
  );
  CREATE INDEX IF NOT EXISTS notes_by_owner ON notes (owner, id);
  CREATE TABLE IF NOT EXISTS tasks (
    id integer GENERATED ALWAYS AS IDENTITY PRIMARY KEY,
    note integer NOT NULL REFERENCES notes (id) ON DELETE CASCADE
  );
`);
await database.end();
console.log("The database is up to date.");
