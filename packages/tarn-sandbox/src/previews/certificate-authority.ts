import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { chmod, copyFile, mkdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { PREVIEW_ROOT_CERT, RETIRED_PREVIEW_ROOT_CERT } from "#shared/sandbox/preview-https.ts";

const OPENSSL_LIMITS = { timeout: 30_000, maxBuffer: 256 * 1_024 };

/** Asks for a root that can vouch for names under localhost and for nothing else. */
const ROOT_CONFIG = `[req]
prompt = no
distinguished_name = subject
x509_extensions = authority

[subject]
CN = Tarnwick preview HTTPS root (localhost only)

[authority]
basicConstraints = critical,CA:TRUE,pathlen:1
keyUsage = critical,keyCertSign,cRLSign
subjectKeyIdentifier = hash
nameConstraints = critical,permitted;DNS:localhost,excluded;IP:0.0.0.0/0.0.0.0,excluded;IP:0:0:0:0:0:0:0:0/0:0:0:0:0:0:0:0
`;

/** The paths of the authority's two files. */
export type PreviewAuthority = { certificate: string; key: string };

/** Finds the authority that signs the certificates of all previews, or makes it. */
export async function previewAuthority(
  dataDir: string,
  { openssl = "openssl", path }: { openssl?: string | undefined; path: string },
): Promise<PreviewAuthority> {
  const folder = join(dataDir, "preview/ca");
  const store = join(dataDir, "preview/data");
  const authority = { certificate: join(dataDir, PREVIEW_ROOT_CERT), key: join(folder, "root.key") };
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await retire(join(store, "pki/authorities/local"), join(dataDir, RETIRED_PREVIEW_ROOT_CERT));
  if (existsSync(authority.certificate) && existsSync(authority.key)) return authority;

  const draft = join(folder, `.new-${process.pid}`);
  await rm(draft, { recursive: true, force: true });
  await mkdir(draft, { mode: 0o700 });
  try {
    const config = join(draft, "root.cnf");
    const key = join(draft, "root.key");
    const certificate = join(draft, "root.crt");
    const run = (...args: string[]) => runOpenssl(openssl, args, path);
    await writeFile(config, ROOT_CONFIG, { mode: 0o600 });
    await run("ecparam", "-name", "prime256v1", "-genkey", "-noout", "-out", key);
    await run("req", "-x509", "-new", "-sha256", "-days", "3650", "-key", key, "-config", config, "-out", certificate);
    await chmod(key, 0o600);
    // Nothing of an earlier root may stay beside the new key, also when this ends half-way.
    await rm(authority.certificate, { force: true });
    await rm(store, { recursive: true, force: true });
    await rename(key, authority.key);
    await rename(certificate, authority.certificate);
    return authority;
  } finally {
    await rm(draft, { recursive: true, force: true });
  }
}

/** Takes Caddy's own authority out of use, and keeps its root so that the keychain can be freed of it. */
async function retire(authority: string, retiredRoot: string): Promise<void> {
  if (!existsSync(authority)) return;
  const root = join(authority, "root.crt");
  if (existsSync(root) && !existsSync(retiredRoot)) {
    await copyFile(root, retiredRoot);
    await chmod(retiredRoot, 0o600);
  }
  await rm(authority, { recursive: true, force: true });
}

async function runOpenssl(program: string, args: string[], path: string): Promise<void> {
  try {
    await promisify(execFile)(program, args, { ...OPENSSL_LIMITS, env: { PATH: path } });
  } catch (error) {
    const { code, stderr = "", message } = error as Error & { code?: unknown; stderr?: string };
    if (code === "ENOENT")
      throw new Error("HTTPS previews need `openssl` on the PATH to make their certificate authority.");
    const lines = stderr.trim().split("\n").slice(-2).join(" ");
    throw new Error(`Could not make the preview certificate authority: ${lines || message}`);
  }
}
