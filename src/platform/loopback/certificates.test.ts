import { X509Certificate } from "node:crypto";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { expect, test, vi } from "vitest";
import { openTestPlatform } from "#test/loopback-platform.ts";
import { describeWith } from "#test/machine.ts";
import type { PresentedCertificate } from "../types.ts";

/** Made for this test, for the name preview.localhost; no authority vouches for it. */
const CERTIFICATE = `-----BEGIN CERTIFICATE-----
MIIBrjCCAVOgAwIBAgIUQVjTUZQFj7423pwAobv+ClmUAXAwCgYIKoZIzj0EAwIw
HDEaMBgGA1UEAwwRcHJldmlldy5sb2NhbGhvc3QwIBcNMjYxMjMxMDcxMzQ1WhgP
MjEyNjEyMDcwNzEzNDVaMBwxGjAYBgNVBAMMEXByZXZpZXcubG9jYWxob3N0MFkw
EwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAEab3IcEr2P13Ak0xFxQ3rJ0Nx+A2WDpfp
kFEsFGbJsFDeIaiqk3EqhyfUqBOa0XLGNXfBMff4ZpbaFYJtTEt+8qNxMG8wHQYD
VR0OBBYEFPh3C9j6lIemLLByB60iH8U+c/FhMB8GA1UdIwQYMBaAFPh3C9j6lIem
LLByB60iH8U+c/FhMA8GA1UdEwEB/wQFMAMBAf8wHAYDVR0RBBUwE4IRcHJldmll
dy5sb2NhbGhvc3QwCgYIKoZIzj0EAwIDSQAwRgIhAId66FSplpa5aV6Q7ory2fNm
Qop+N1Opq5hBkUf8EhGtAiEAhQy347dBdnj7CF/LLGjE2mXz7X6BPr1vFQE33aZD
Dn8=
-----END CERTIFICATE-----`;
const KEY = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgbdIzLq37Sf3L1r6J
M2i348gqgRBRVVs2b+qXEy9WAjqhRANCAARpvchwSvY/XcCTTEXFDesnQ3H4DZYO
l+mQUSwUZsmwUN4hqKqTcSqHJ9SoE5rRcsY1d8Ex9/hmltoVgm1MS37y
-----END PRIVATE KEY-----`;

describeWith("Chromium", "certificates", () => {
  test("one that Chromium refuses is accepted where the rule says so, asked anew each time", async () => {
    const server = createServer({ cert: CERTIFICATE, key: KEY }, (_request, response) => {
      response.setHeader("connection", "close").setHeader("access-control-allow-origin", "*");
      response.end("private");
    });
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const address = `https://preview.localhost:${(server.address() as AddressInfo).port}/`;
    const { platform, close } = await openTestPlatform();
    try {
      platform.serveScheme("tarn-local", async () => new Response("", { headers: { "content-type": "text/html" } }));
      const size = { width: 400, height: 300, minWidth: 1, minHeight: 1 };
      const window = platform.createWindow({ ...size, title: "", bridge: false, firstClick: false });
      await window.load("tarn-local://app/index.html");
      const read = () => window.run(`fetch("${address}").then((response) => response.text(), () => "refused")`);

      expect(await read()).toBe("refused");
      const rule = vi.fn(async (_host: string, _certificate: PresentedCertificate) => true);
      platform.verifyCertificates(rule);
      expect(await read()).toBe("private");
      const [host, presented] = rule.mock.calls[0]!;
      expect(host).toBe("preview.localhost");
      expect(presented.issuer).toBeUndefined();
      expect(new X509Certificate(presented.data).fingerprint256).toBe(presented.fingerprint);
      rule.mockRejectedValue(new Error("No state"));
      expect(await read()).toBe("refused");
    } finally {
      await close();
      server.close();
    }
  });
});
