/*
 * Decides without any input or output whether a presented chain ends at the given root. The host
 * list and the root are checked first, then the leaf's purpose, then each link up to the root.
 * Unreadable certificates throw, which counts as a refusal.
 */
import { X509Certificate } from "node:crypto";
import type { PresentedCertificate } from "#platform/types.ts";

const SERVER_AUTHENTICATION = "1.3.6.1.5.5.7.3.1";
const MAX_CHAIN = 8;

/**
 * Whether the certificate that a server presented for the host comes from the authority of our previews. It vouches for
 * the hosts that are served now, and for nothing else.
 */
export function trustsPreviewCertificate(
  host: string,
  certificate: PresentedCertificate,
  rootPem: string,
  hosts: readonly string[],
  now = Date.now(),
): boolean {
  if (!hosts.includes(host)) return false;
  try {
    const root = new X509Certificate(rootPem);
    // The root has to be signed by itself, so an intermediate authority cannot serve as one.
    const isRoot = root.ca && isCurrent(root, now) && isIssuedBy(root, root);
    return isRoot && isServerOf(host, new X509Certificate(certificate.data)) && leadsTo(root, certificate, now);
  } catch {
    return false; // One of them is no certificate.
  }
}

function isServerOf(host: string, leaf: X509Certificate): boolean {
  const isForHost = leaf.checkHost(host, { wildcards: false }) !== undefined;
  // Node's keyUsage holds the extended usages, and is undefined without that extension, which
  // refuses the leaf.
  return isForHost && !leaf.ca && Boolean(leaf.keyUsage?.includes(SERVER_AUTHENTICATION));
}

function leadsTo(root: X509Certificate, leaf: PresentedCertificate, now: number): boolean {
  let link = leaf;
  for (let examined = 0; examined < MAX_CHAIN; examined++) {
    const certificate = new X509Certificate(link.data);
    if (!isCurrent(certificate, now)) return false;
    // The chain may include the root or stop just below it.
    if (certificate.fingerprint256 === root.fingerprint256 || isIssuedBy(root, certificate)) return true;
    if (!link.issuer) return false;
    link = link.issuer;
    const issuer = new X509Certificate(link.data);
    if (!issuer.ca || !isIssuedBy(issuer, certificate)) return false;
  }
  return false;
}

function isCurrent({ validFrom, validTo }: X509Certificate, now: number): boolean {
  // An unreadable date becomes NaN, which fails both comparisons.
  return Date.parse(validFrom) <= now && now <= Date.parse(validTo);
}

function isIssuedBy(issuer: X509Certificate, certificate: X509Certificate): boolean {
  // checkIssued compares only names and the like, so the signature needs its own check.
  return certificate.checkIssued(issuer) && certificate.verify(issuer.publicKey);
}
