/*
 * Checks that planned routes and published ports turn into preview hosts, targets and browser
 * URLs, and that root names are built or refused by the label rules.
 */
import { expect, test } from "vitest";
import {
  localPreviewRootHost,
  previewAppUrl,
  previewDomainProblem,
  previewSite,
  previewSubdomainProblem,
} from "./preview-site.ts";

/**
 * Both the input of the first test and the expected result of the second: the first eight
 * characters of the workspace id in lowercase, then the project slug.
 */
const ROOT = "env-3f2a9c1d.shop.localhost";

test("each host of a preview leads to the published ports of its apps", () => {
  const site = previewSite(
    [
      { name: "web", port: 3000, hmrPort: 3001, rewriteHost: true, routes: [{ kind: "path", path: "/" }] },
      { name: "docs", port: 4000, hmrPort: 4000, routes: [{ kind: "path", path: "/docs" }] },
      { name: "admin", port: 5000, hmrPort: 5001, routes: [{ kind: "prefix", prefix: "admin" }] },
      { name: "worker", port: null, hmrPort: null, routes: [] },
    ],
    [
      { containerPort: 3000, hostPort: 40_000 },
      { containerPort: 3001, hostPort: 40_001 },
      { containerPort: 4000, hostPort: 40_002 },
    ],
    ROOT,
  );
  // Container port 5000 has no published mapping below, so this host stays in the site but its
  // target falls back to port 0.
  const admin = `admin--${ROOT}`;
  expect(site.hosts).toMatchObject([
    {
      host: ROOT,
      apps: ["web", "docs"],
      target: {
        routes: [
          { target: "127.0.0.1:40000", hmrTarget: "127.0.0.1:40001", rewriteHost: true, url: `https://${ROOT}` },
          { target: "127.0.0.1:40002", url: `https://${ROOT}/docs` },
        ],
      },
    },
    { host: admin, apps: ["admin"], target: { host: admin, routes: [{ target: "127.0.0.1:0" }] } },
  ]);
  // The match above ignores extra properties, so this count is what catches a superfluous HMR
  // target. Only web has one: the HMR port of docs equals its own port, and 5001 of admin is not
  // published.
  expect(site.hosts.flatMap(({ target }) => target.routes).filter(({ hmrTarget }) => hmrTarget)).toHaveLength(1);

  // Only the root host has a listener, so the URL of admin has to be null although its route
  // exists.
  const served = (host: string) => (host === ROOT ? 43_685 : null);
  expect(previewAppUrl(site, "docs", served)).toBe(`https://${ROOT}:43685/docs`);
  expect(previewAppUrl(site, "web", served)).toBe(`https://${ROOT}:43685`);
  expect(previewAppUrl(site, "admin", served)).toBeNull();
});

test("a preview is named after its workspace and project, unless it has names of its own", () => {
  const id = "3F2A9C1D-0000-4000-8000-000000000000";
  expect(localPreviewRootHost(id, "shop")).toBe(ROOT);
  expect(localPreviewRootHost(id, undefined, { subdomain: "demo", domain: "a.b.localhost" })).toBe(
    "demo.a.b.localhost",
  );
  // A slug has to be a single label, so a dot in it is refused.
  expect(() => localPreviewRootHost(id, "my.shop")).toThrow("Invalid project preview slug.");
  expect(() => localPreviewRootHost(id, "shop", { domain: "x" })).toThrow("Invalid preview host: domain");
});

// The long domain has 96 times two characters plus the nine of "localhost", which makes 201, one
// over the maximum of 200. Its labels are fine, so only the length check can refuse it.
test.each([
  [previewSubdomainProblem, "demo-1", null],
  [previewSubdomainProblem, "Demo", "must be one DNS label"],
  [previewSubdomainProblem, "a--b", 'may not contain "--"'],
  [previewDomainProblem, "shop.localhost", null],
  [previewDomainProblem, "localhost", "must end in .localhost"],
  [previewDomainProblem, "shop.test", "must end in .localhost"],
  [previewDomainProblem, "a--b.localhost", "must be lowercase DNS labels"],
  [previewDomainProblem, `${"a.".repeat(96)}localhost`, "is too long"],
])("%o judges %s", (problem, value, expected) => {
  if (expected === null) expect(problem(value)).toBeNull();
  else expect(problem(value)).toContain(expected);
});
