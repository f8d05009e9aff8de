import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { ArtifactFeedbackManifest } from "#lib/web-artifacts/feedback-manifest.ts";
import { DESKTOP_CONTROL_URL } from "#sandbox/definition/desktop.ts";
import { parseAppsYaml, parseAppsYamlForSave } from "#sandbox/definition/parse-apps-yaml.ts";
import { GUIDES, loadGuidance } from "./registry.ts";

const lib = join(import.meta.dirname, "../..");

/** The examples of a guide in fences of that kind. */
const examples = (topic: string, kind: string) =>
  Array.from(GUIDES[topic]!.matchAll(/^```([^\n]*)\n(.*?)^```$/gms)).flatMap(([, info, code]) =>
    info === kind ? [code!] : [],
  );

test("every guide that some text tells agents to load is there, complete and short enough to be read", () => {
  const texts = globSync("**/texts/*.md", { cwd: lib }).map((file) => readFileSync(join(lib, file), "utf8"));
  const named = texts.flatMap((text) =>
    Array.from(text.matchAll(/(?:topic|guide) "([a-z\d-]+)"/g), ([, topic]) => topic!),
  );
  expect(new Set(named).size).toBeGreaterThan(5);
  for (const topic of named) expect(GUIDES).toHaveProperty(topic);
  for (const [topic, guide] of Object.entries(GUIDES)) {
    expect(guide, topic).not.toMatch(/\[\[[a-z_]+\]\]|<!--/);
    expect(guide.split(/\s+/).length, topic).toBeLessThan(1_500);
  }
  for (const topic of ["hats", "toString"]) expect(loadGuidance(topic).body).toContain("widgets");
});

test("the examples of apps files are what the sandbox reads", () => {
  const files = ["environment-setup", "desktop"].flatMap((topic) => examples(topic, "yaml"));
  expect(files.map((file) => parseAppsYamlForSave(file).apps.length)).toEqual([2, 2, 2]);
  const { width, height } = parseAppsYaml("desktop: true").desktop!.screen;
  expect(GUIDES["desktop"]).toContain(`${width}x${height}`);
  expect(GUIDES["desktop"]).toContain(DESKTOP_CONTROL_URL);
});

test("the questions beside an artifact are in the form that it takes", () => {
  const manifests = examples("artifacts", "json").map((text) => ArtifactFeedbackManifest.parse(JSON.parse(text)));
  expect(manifests.map(({ fields }) => fields.length)).toEqual([3]);
});

test("the examples of widgets and diagrams are the JSON that they have to be", () => {
  const widgets = examples("widgets", "tarn-ui");
  const diagrams = examples("visual-replies", "html type=tvisual").map((code) => code.replace(/<\/?script.*>/g, ""));
  expect([widgets.length, diagrams.length]).toEqual([4, 1]);
  for (const text of [...widgets, ...diagrams]) expect(() => JSON.parse(text)).not.toThrow();
});
