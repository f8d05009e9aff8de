import { execFile } from "node:child_process";
import { X509Certificate } from "node:crypto";
import { readFile, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import type { PreviewHttpsStatus } from "#ipc/app.ts";
import type { PresentedCertificate } from "#platform/types.ts";
import type { PreviewHttpsState } from "#shared/sandbox/preview-https.ts";
import {
  PREVIEW_HTTPS_STATE,
  PREVIEW_ROOT_CERT,
  previewHttpsStateSchema,
  RETIRED_PREVIEW_ROOT_CERT,
} from "#shared/sandbox/preview-https.ts";
import { log } from "../identity/log.ts";
import { trustsPreviewCertificate } from "./trusts-preview-certificate.ts";

/** The person may take this long to enter a password. */
const SECURITY_LIMITS = { timeout: 120_000, maxBuffer: 128 * 1_024 };

/** Runs the Mac's `security` tool, and fails when that does. */
type RunSecurity = (args: readonly string[]) => Promise<unknown>;

type PreviewHttpsTrustOptions = {
  /** The controller's data folder. */
  dataDir: string;
  /** The controller process that was started last. */
  controllerPid(): number | undefined;
  runSecurity?: RunSecurity;
};

/**
 * The trust in the certificates of previews: our own windows have it, other browsers get it when the person says so.
 * Nothing is remembered, so a new controller or a new authority counts at once.
 */
export class PreviewHttpsTrust {
  readonly #dataDir: string;
  readonly #rootPath: string;
  readonly #loginKeychain = join(homedir(), "Library/Keychains/login.keychain-db");
  readonly #controllerPid: () => number | undefined;
  readonly #runSecurity: RunSecurity;

  constructor({ controllerPid, dataDir, runSecurity = security }: PreviewHttpsTrustOptions) {
    this.#dataDir = dataDir;
    this.#rootPath = join(dataDir, PREVIEW_ROOT_CERT);
    this.#controllerPid = controllerPid;
    this.#runSecurity = runSecurity;
  }

  /** What the running controller says of its previews; null while it serves none. */
  async state(): Promise<PreviewHttpsState | null> {
    const file = readFile(join(this.#dataDir, PREVIEW_HTTPS_STATE), "utf8");
    const { data } = previewHttpsStateSchema.safeParse(await file.then(JSON.parse).catch(() => null));
    return data && data.pid === this.#controllerPid() ? data : null;
  }

  /** Whether a window may accept the certificate. False leaves it to the desktop's own verdict. */
  async verify(host: string, certificate: PresentedCertificate, port?: number): Promise<boolean> {
    const [state, root] = await Promise.all([this.state(), this.#root()]);
    if (!state || (port !== undefined && port !== state.port)) return false;
    return trustsPreviewCertificate(host, certificate, root, state.hosts);
  }

  async isPreviewUrl(address: string): Promise<boolean> {
    const url = URL.parse(address);
    const state = url && (await this.state());
    if (!state) return false;
    const { hostname, password, port, protocol, username } = url;
    const isServed = protocol === "https:" && port === String(state.port) && state.hosts.includes(hostname);
    return isServed && username === "" && password === "";
  }

  /** Where a preview's app answers without the preview's name; null when it is not known. */
  async plainAddress(address: string): Promise<string | null> {
    const { hash, hostname, pathname, search } = new URL(address);
    const apps = ((await this.state())?.apps ?? []).filter(
      ({ host, path }) => host === hostname && `${pathname}/`.startsWith(path.endsWith("/") ? path : `${path}/`),
    );
    const [app] = apps.sort((one, other) => other.path.length - one.path.length);
    return app ? `http://${app.address}${pathname}${search}${hash}` : null;
  }

  async status(): Promise<PreviewHttpsStatus> {
    const [state, root] = await Promise.all([this.state(), this.#root()]);
    const ready = root !== "";
    return {
      ready,
      trusted: ready && (await this.#isTrusted()),
      port: state?.port ?? null,
      notice: state?.notice ?? null,
    };
  }

  /** Has the person's other browsers accept previews too. macOS asks for a password. */
  async trust(): Promise<PreviewHttpsStatus> {
    if (!new X509Certificate(await readFile(this.#rootPath)).ca)
      throw new Error("The local HTTPS certificate is not ready.");
    const retiredPath = join(this.#dataDir, RETIRED_PREVIEW_ROOT_CERT);
    try {
      await installPreviewTrust(this.#rootPath, this.#loginKeychain, this.#runSecurity, retiredPath);
    } catch (error) {
      // It names the command. Mostly the person did not want to enter their password.
      log("The certificate of previews was not trusted.", error);
      throw new Error("The certificate was not trusted.");
    }
    return this.status();
  }

  #isTrusted(): Promise<boolean> {
    const args = ["verify-cert", "-c", this.#rootPath, "-p", "basic", "-k", this.#loginKeychain];
    return this.#runSecurity(args).then(
      () => true,
      () => false,
    );
  }

  /** Empty while there is none. */
  #root(): Promise<string> {
    return readFile(this.#rootPath, "utf8").catch(() => "");
  }
}

/** Has the keychain trust the root, and forget the one that it replaced. */
export async function installPreviewTrust(
  rootPath: string,
  loginKeychain: string,
  run: RunSecurity,
  retiredPath: string,
): Promise<void> {
  const retired = await readFile(retiredPath).catch(() => null);
  if (retired) {
    const digest = new X509Certificate(retired).fingerprint.replaceAll(":", "");
    await run(["delete-certificate", "-Z", digest, loginKeychain]).catch(() => {}); // It may never have been there.
    await rm(retiredPath, { force: true });
  }
  await run(["add-trusted-cert", "-r", "trustRoot", "-k", loginKeychain, rootPath]);
}

function security(args: readonly string[]): Promise<unknown> {
  return promisify(execFile)("/usr/bin/security", args, SECURITY_LIMITS);
}
