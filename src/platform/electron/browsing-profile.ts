import { app, type Certificate, session } from "electron";
import type { Platform, PresentedCertificate } from "../types.ts";

type PermissionRule = Parameters<Platform["allowPermission"]>[0];
type CertificateRule = Parameters<Platform["verifyCertificates"]>[0];

/** Answers of the shell's certificate check. */
const ACCEPT = 0;
const OWN_VERDICT = -3;

/** All windows share the default profile. */
export function allowPermission(rule: PermissionRule): void {
  const { defaultSession } = session;
  defaultSession.setPermissionRequestHandler((_page, permission, answer, { requestingUrl }) =>
    answer(rule(permission, requestingUrl)),
  );
  defaultSession.setPermissionCheckHandler((_page, permission, origin) => rule(permission, origin));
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
