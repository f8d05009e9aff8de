/*
 * Opens the Postgres pool that the server code shares, and refuses to load without an address.
 */
import { Pool } from "pg";

const connectionString = process.env.DATABASE_URL;
if (!connectionString) throw new Error("Set DATABASE_URL to the address of a Postgres database.");

export const database = new Pool({ connectionString });
