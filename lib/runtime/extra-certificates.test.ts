/*
 * Starts a local HTTPS server with a freshly made self-signed certificate and asks it twice,
 * before and after trustExtraCertificates. It needs the openssl program on the machine.
 */
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { rootCertificates } from "node:tls";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { trustExtraCertificates } from "./extra-certificates.ts";

test("requests trust a certificate that was named after the process began, besides all others of its file", async () => {
  const folder = await temporaryFolder();
  const [key, cert, all] = ["key.pem", "cert.pem", "all.pem"].map((name) => join(folder, name));
  const made = `req -x509 -newkey rsa:2048 -nodes -keyout ${key} -out ${cert} -subj /CN=localhost -addext subjectAltName=DNS:localhost`;
  execFileSync("openssl", made.split(" "), { stdio: "pipe" });
  // The server's certificate stands second, behind a common root, so the test fails if just the
  // first one of a file is taken.
  writeFileSync(all!, `${rootCertificates[0]}\n${readFileSync(cert!, "utf8")}`);
  const server = createServer({ key: readFileSync(key!), cert: readFileSync(cert!) }, (_, response) =>
    response.end("in"),
  );
  onTestFinished(() => void server.close());
  await new Promise<void>((listening) => server.listen(0, "localhost", listening));
  const ask = () =>
    fetch(`https://localhost:${(server.address() as AddressInfo).port}`).then((answer) => answer.text());

  // This refusal has to come first: it shows that the later success is due to the call and not to
  // a certificate trusted already.
  await expect(ask()).rejects.toThrow();
  trustExtraCertificates({ NODE_EXTRA_CA_CERTS: all });
  expect(await ask()).toBe("in");
});
