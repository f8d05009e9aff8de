/*
 * Checks the variables made from a full local address, and those for a domain without a port.
 */
import { expect, test } from "vitest";
import { localDomainEnv, previewDomainEnv } from "./domain-env.ts";

test("programs learn the preview's address, and which hosts belong to the project", () => {
  expect(localDomainEnv("https://env-1a2b3c4d.shop.localhost:43685")).toEqual({
    TARN_DOMAIN: "env-1a2b3c4d.shop.localhost",
    DOMAIN: "env-1a2b3c4d.shop.localhost",
    TARN_ENVIRONMENT_URL: "https://env-1a2b3c4d.shop.localhost:43685",
    TARN_PORT: "43685",
    TARN_DOMAIN_PORT: "env-1a2b3c4d.shop.localhost:43685",
    __VITE_ADDITIONAL_SERVER_ALLOWED_HOSTS: ".shop.localhost",
  });
  // Without a port the address ends after the host, and TARN_DOMAIN_PORT is empty instead of
  // repeating the host.
  const withoutPort = { rootHost: "shop.test", scheme: "http", port: null, baseDomain: "test" };
  // The extra variables are laid over the others, so a project's own DOMAIN wins while the rest
  // stays.
  expect(previewDomainEnv(withoutPort, { DOMAIN: "own" })).toMatchObject({
    DOMAIN: "own",
    TARN_ENVIRONMENT_URL: "http://shop.test",
    TARN_DOMAIN_PORT: "",
  });
});
