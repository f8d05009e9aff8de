import { spawn } from "node:child_process";
import { once } from "node:events";
import { dirname } from "node:path";

const SCHEMES = new Set(["http:", "https:", "mailto:"]);

/** Opens a web or mail link with the program that the person uses for it. */
export async function openLink(url: string): Promise<void> {
  const { protocol, href } = new URL(url);
  if (!SCHEMES.has(protocol)) throw new Error("Only web and mail links can be opened.");
  await start([href]);
}

/** Shows a file in its folder, as well as the file manager can. */
export async function revealFile(path: string): Promise<void> {
  await start(process.platform === "darwin" ? ["-R", path] : [dirname(path)]);
}

/** Ends once the program runs: some stay until the person closes what they opened. */
async function start(args: string[]): Promise<void> {
  const opener = process.platform === "darwin" ? "open" : "xdg-open";
  const child = spawn(opener, args, { detached: true, stdio: "ignore" });
  await once(child, "spawn");
  child.on("error", () => {});
  child.unref();
}
