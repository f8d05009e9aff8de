/*
 * Has the openssl command make real keys and certificates in a temporary folder, then compares the
 * verdicts of trustsPreviewCertificate on them in one table. The files on disk are shared state: a
 * key must exist before a certificate uses it, and an issuer before what it signs. The PEM texts
 * are nested into the chain that a browser would present, leaf first.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { PresentedCertificate } from "#platform/types.ts";
import { trustsPreviewCertificate } from "./trusts-preview-certificate.ts";

const HOST = "env-1a2b3c4d.shop.localhost";
const AUTHORITY = "basicConstraints=critical,CA:TRUE";
const SERVER = `extendedKeyUsage=serverAuth\nsubjectAltName=DNS:${HOST}`;

const folder = mkdtempSync(join(tmpdir(), "tarnwick-certificates-"));
afterAll(() => rmSync(folder, { recursive: true }));
/**
 * The command is split at each space, so no argument may contain one.
 */
const openssl = (command: string) => execFileSync("openssl", command.split(" "), { cwd: folder, stdio: "pipe" });
for (const key of ["own", "foreign"]) openssl(`ecparam -name prime256v1 -genkey -noout -out ${key}.key`);

/** Makes a certificate, signed by the issuer's or by its own key, and gives its PEM text. */
function issue(name: string, extensions: string, { issuer = "", days = 30, key = "own" } = {}): string {
  // With an issuer, the key must be the issuer's, as it signs both the request and the
  // certificate.
  const signer = issuer ? `-CA ${issuer}.crt -CAkey ${key}.key -set_serial 7` : `-signkey ${key}.key`;
  writeFileSync(join(folder, "extensions"), extensions);
  openssl(`req -new -key ${key}.key -subj /CN=${name} -out ${name}.csr`);
  openssl(`x509 -req -in ${name}.csr ${signer} -days ${days} -extfile extensions -out ${name}.crt`);
  return readFileSync(join(folder, `${name}.crt`), "utf8");
}

/** A certificate with the chain behind it, as a browser presents it. */
function chain(...[data, ...issuers]: string[]): PresentedCertificate {
  // The fingerprint may stay empty because the check reads only the data and the issuer.
  return { data: data!, fingerprint: "", ...(issuers.length > 0 && { issuer: chain(...issuers) }) };
}

/**
 * This must come before the own root. Both write root.crt, and the later one stays there to sign
 * the leaf. They share a name too, so only the signature tells them apart.
 */
const foreign = issue("root", AUTHORITY, { key: "foreign" });
const root = issue("root", AUTHORITY);
/**
 * At 60 days it outlives its root, which has 30. On day 45 only the root has expired.
 */
const leaf = issue("leaf", SERVER, { issuer: "root", days: 60 });

/** From the root downwards: each is issued by the one before. */
const links = Array.from({ length: 8 }, (_, index) =>
  issue(`link${index}`, AUTHORITY, { issuer: index === 0 ? "root" : `link${index - 1}` }),
);
/**
 * The count runs from 1 to 8. For 7, the leaf is signed by link6 and followed by link6 down to
 * link0, eight certificates without the root.
 */
const below = (count: number) =>
  chain(issue("deep", SERVER, { issuer: `link${count - 1}` }), ...links.slice(0, count).reverse());

test("a preview's certificate is accepted only from its own authority, for the very host that is served", () => {
  const trusts = (certificate: PresentedCertificate, { host = HOST, rootPem = root, now = Date.now() } = {}) =>
    trustsPreviewCertificate(host, certificate, rootPem, [HOST, "other.shop.localhost"], now);
  const fromRoot = (name: string, extensions: string) => chain(issue(name, extensions, { issuer: "root" }), root);
  const late = Date.now() + 45 * 86_400_000;
  const plain = issue("plain", "basicConstraints=CA:FALSE", { issuer: "root" });
  const wildcard = "extendedKeyUsage=serverAuth\nsubjectAltName=DNS:*.shop.localhost";

  // With eight between, the eight steps end at link1, so link0, which the root issued, is not
  // reached.
  expect({
    own: trusts(chain(leaf)),
    withRoot: trusts(chain(leaf, root)),
    sevenBetween: trusts(below(7)),
    eightBetween: trusts(below(8)),
    hostNotServed: trustsPreviewCertificate(HOST, chain(leaf), root, []),
    otherHost: trusts(chain(leaf), { host: "other.shop.localhost" }),
    wildcard: trusts(fromRoot("wildcard", wildcard)),
    authority: trusts(fromRoot("authority", `${AUTHORITY}\n${SERVER}`)),
    notForServers: trusts(fromRoot("client", SERVER.replace("serverAuth", "clientAuth"))),
    issuerIsNoAuthority: trusts(chain(issue("below", SERVER, { issuer: "plain" }), plain, root)),
    rootExpired: trusts(chain(leaf), { now: late }),
    foreignRoot: trusts(chain(leaf), { rootPem: foreign }),
    rootNotSelfSigned: trusts(below(1), { rootPem: links[0]! }),
    unreadable: trusts(chain("x")),
  }).toEqual({
    own: true,
    withRoot: true,
    sevenBetween: true,
    eightBetween: false,
    hostNotServed: false,
    otherHost: false,
    wildcard: false,
    authority: false,
    notForServers: false,
    issuerIsNoAuthority: false,
    rootExpired: false,
    foreignRoot: false,
    rootNotSelfSigned: false,
    unreadable: false,
  });
});
