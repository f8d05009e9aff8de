import { app, type Certificate, session, systemPreferences } from "electron";
import type { PermissionRule, Platform, PresentedCertificate } from "../types.ts";
import { permissionNames } from "./permission-names.ts";

type CertificateRule = Parameters<Platform["verifyCertificates"]>[0];

/** Answers of the shell's certificate check. */
const ACCEPT = 0;
const OWN_VERDICT = -3;

/** All windows share the default profile. */
export function allowPermission(rule: PermissionRule): void {
  const { defaultSession } = session;
  defaultSession.setPermissionRequestHandler(async (_page, permission, answer, details) => {
    const names = permissionNames(permission, "mediaTypes" in details ? details.mediaTypes : []);
    const page = { url: details.requestingUrl, mainFrame: details.isMainFrame };
    const isAllowed = names.every((name) => rule(name, page));
    answer(isAllowed && (!names.includes("microphone") || (await systemAllowsMicrophone())));
  });
  defaultSession.setPermissionCheckHandler((_page, permission, origin, details) => {
    const page = { url: details.requestingUrl ?? origin, mainFrame: details.isMainFrame };
    return permissionNames(permission, details.mediaType && [details.mediaType]).every((name) => rule(name, page));
  });
}

/** A Mac asks the person the first time, and from then on answers what they said. */
async function systemAllowsMicrophone(): Promise<boolean> {
  return process.platform !== "darwin" || systemPreferences.askForMediaAccess("microphone");
}

export function verifyCertificates(rule: CertificateRule): void {
  const accepts = (host: string, certificate: Certificate) => rule(host, presented(certificate)).catch(() => false);
  session.defaultSession.setCertificateVerifyProc(async ({ hostname, certificate }, answer) =>
    answer((await accepts(hostname, certificate)) ? ACCEPT : OWN_VERDICT),
  );
  // The shell remembers verdicts, so a host that was refused too early would stay refused. Each load that fails for it
  // comes here, and is judged afresh.
  app.removeAllListeners("certificate-error");
  app.on("certificate-error", async (event, _page, url, _error, certificate, answer) => {
    event.preventDefault();
    answer(await accepts(new URL(url).hostname, certificate));
  });
}

function presented({ data, fingerprint, issuerCert }: Certificate): PresentedCertificate {
  // A root has no issuer certificate, whatever its declaration says.
  return { data, fingerprint, ...(issuerCert && { issuer: presented(issuerCert) }) };
}
