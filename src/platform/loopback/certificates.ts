import { connect, type DetailedPeerCertificate } from "node:tls";
import type { Platform, PresentedCertificate } from "../types.ts";
import type { DevToolsSession } from "./devtools.ts";

const HANDSHAKE_MS = 10_000;

/** Says whether a certificate that Chromium refuses is to be accepted all the same. */
export type CertificateRule = Parameters<Platform["verifyCertificates"]>[0];

/** Puts each certificate that Chromium would refuse before the rule. Chromium asks at every new connection. */
export async function verifyCertificates(session: DevToolsSession, rule: CertificateRule): Promise<void> {
  session.on("Security.certificateError", async ({ eventId, requestURL }) => {
    // Whatever fails on the way leaves Chromium's own refusal in force.
    const accepted = await accepts(requestURL, rule).catch(() => false);
    const answer = { eventId, action: accepted ? "continue" : "cancel" } as const;
    session.send("Security.handleCertificateError", answer).catch(() => {});
  });
  await session.send("Security.enable");
  await session.send("Security.setOverrideCertificateErrors", { override: true });
}

async function accepts(address: string, rule: CertificateRule): Promise<boolean> {
  const { hostname, port: written } = new URL(address);
  const port = Number(written || 443);
  return rule(hostname, await presentedBy(hostname, port), port);
}

/** Chromium does not say which certificate it saw, so the server is asked for it once more. */
function presentedBy(hostname: string, port: number): Promise<PresentedCertificate> {
  return new Promise((resolve, reject) => {
    const socket = connect({
      // Every name under localhost is this machine, which not every resolver knows.
      host: hostname === "localhost" || hostname.endsWith(".localhost") ? "127.0.0.1" : hostname,
      port,
      servername: hostname,
      // Nothing is sent on this connection: the rule judges what it showed.
      rejectUnauthorized: false,
      timeout: HANDSHAKE_MS,
    });
    socket.once("secureConnect", () => {
      resolve(chainOf(socket.getPeerCertificate(true)));
      socket.destroy();
    });
    socket.once("timeout", () => socket.destroy(new Error("The server did not show its certificate in time.")));
    socket.once("error", reject);
  });
}

function chainOf(certificate: DetailedPeerCertificate): PresentedCertificate {
  const text = certificate.raw.toString("base64").replace(/.{64}(?=.)/g, "$&\n");
  const { issuerCertificate: issuer } = certificate;
  return {
    data: `-----BEGIN CERTIFICATE-----\n${text}\n-----END CERTIFICATE-----\n`,
    fingerprint: certificate.fingerprint256,
    // A root is its own issuer.
    ...(issuer && issuer !== certificate && issuer.fingerprint256 !== certificate.fingerprint256
      ? { issuer: chainOf(issuer) }
      : {}),
  };
}
