import { expect, test } from "vitest";
import { parseAppsYamlForSave } from "./parse-apps-yaml.ts";
import { appsYamlReference } from "./reference.ts";

const examples = Array.from(appsYamlReference().matchAll(/^```yaml\n([\s\S]*?)^```$/gm), ([, text]) => text!);

test("the examples that agents learn from are valid, with and without what stands in comments", () => {
  expect(examples).toHaveLength(2);
  for (const example of examples) {
    const written = parseAppsYamlForSave(example);
    expect(written.ignored).toBeUndefined();

    // A setting in a comment stands in its place, and a whole one in place of that above it.
    const instead = example.replace(/^desktop: .*\n/m, "").replace(/^( *)# (?= *(?:- )?[a-z]\w*:)/gm, "$1");
    expect(parseAppsYamlForSave(instead).ignored).toBeUndefined();
  }
});
