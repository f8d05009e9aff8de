// Makes an account to try the app with, in development only. It can run again at any time.
import { auth } from "../src/server/auth.ts";
import { database } from "../src/server/database.ts";

const demo = { name: "Robin", email: "robin@example.com", password: "development" };

if (process.env.NODE_ENV !== "development") console.log("No demo account outside development.");
else {
  const { rowCount } = await database.query(`SELECT 1 FROM "user" WHERE email = $1`, [demo.email]);
  if (!rowCount) {
    const { user } = await auth.api.signUpEmail({ body: demo });
    await database.query("INSERT INTO notes (owner, text, words) VALUES ($1, 'Welcome to your notes.', 4)", [user.id]);
  }
  console.log(`Sign in as ${demo.email} with the password "${demo.password}".`);
}
await database.end();
