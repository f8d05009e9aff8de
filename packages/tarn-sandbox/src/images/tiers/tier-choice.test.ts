/*
 * Checks which image chooseTier picks from small hand-made lists, with nothing asked of Docker.
 * The helpers build each image with the same key, tag and label functions that the choice reads
 * back, so an image fits the project unless a test changes an input or a label. What is asked for
 * stays the same throughout: source "head", the plain config and base image "new".
 */
import { expect, test } from "vitest";
import {
  LABEL_TIER_BASE,
  LABEL_TIER_HOST_OUTPUTS,
  LABEL_TIER_KEY,
  LABEL_TIER_TOOLCHAIN,
} from "../../adapters/docker/names.ts";
import { chooseTier } from "./tier-choice.ts";
import type { TierImage } from "./tier-images.ts";
import { l1ImageTag, l1Labels, l2ImageTag, l2Labels, localL1Key, localL2Keys } from "./tier-keys.ts";

const owner = { installationId: "11111111-1", projectId: "22222222-2" };
const config = { services: [], repoSetups: [{ dir: ".", setup: ["make"] }], appSetups: [], appEnvs: [] };
const project = { tools: ["jq"], arch: "x86_64", source: "head", config, baseId: "new" } as const;

/**
 * Shared by all tests in the file. The times it gives are below zero, so lastUse yields 0 for an
 * image without a noted use, and such images keep their order in the list.
 */
let count = 0;

/** An L2 baked from the project as it is, but for the changes. */
function l2(changes: { source?: string; baseId?: string; config?: typeof config } = {}) {
  // Another source or base image changes only the key, while another config changes the toolchain
  // too, which decides between "source" and "config" as the stale reason.
  const baked = { ...project, ...changes };
  const { key, toolchain } = localL2Keys(baked);
  const facts = { envFingerprint: "env", setupDigest: "setup", hostOutputs: null, dataVolumes: 1 };
  const labels = l2Labels({ ...owner, ...facts, key, toolchain, source: baked.source, baseId: baked.baseId });
  return image(l2ImageTag(owner.installationId, owner.projectId, key), labels);
}

/**
 * The base image is no part of this key, so L1s on "old" and "new" share one tag and differ only
 * in their base label.
 */
function l1(baseId: string) {
  const { key } = localL1Key(project.tools, project.arch);
  return image(l1ImageTag(owner.installationId, owner.projectId, key), l1Labels({ ...owner, key, baseId }));
}

/** Each is older than those made before it. */
function image(tag: string, labels: Record<string, string>): TierImage {
  return { id: tag, tags: [tag], createdAt: -++count, labels };
}

function choose(images: TierImage[], uses: Record<string, number> = {}, keptData = new Map<string, number>()) {
  const { source } = project;
  const request = { ...owner, ...project, uses: new Map(Object.entries(uses)), keptData, l2: { source, config } };
  return chooseTier(images, request);
}

const otherConfig = { ...config, repoSetups: [{ dir: ".", setup: ["make all"] }] };

test.each<[what: string, images: TierImage[], chosen: number, stale?: string]>([
  ["one baked from just this", [l2({ source: "old" }), l2(), l1("new")], 1],
  ["one on the present base image before a newer one", [l2({ baseId: "old" }), l2({ source: "old" })], 1, "source"],
  ["one for another apps file before none", [l1("new"), l2({ config: otherConfig })], 1, "config"],
  ["the tools on an earlier base image before nothing", [l1("old")], 0],
])("a container starts from %s", (_, images, chosen, stale) => {
  const choice = choose(images);
  expect([choice?.image, choice?.stale]).toEqual([images[chosen]!.tags[0], stale]);
  expect(choice?.onBase).toBe(images[chosen]!.labels[LABEL_TIER_BASE] === "new");
});

test("the setup of an image counts only with the data that it made", () => {
  const image = l2();
  // The label asks for one volume and none is kept, so 0 >= 1 fails and the digest is withheld,
  // though the image is still chosen.
  expect(choose([image])?.setupDigest).toBeNull();
  expect(choose([image], {}, new Map([[image.labels[LABEL_TIER_KEY]!, 1]]))?.setupDigest).toBe("setup");
});

test("the one that was used last is taken, and it tells what was kept beside it", () => {
  // Neither has the source "head", since an exact match would win whatever the uses say.
  const [newest, used] = [l2({ source: "a" }), l2({ source: "b" })];
  used.labels = { ...used.labels, [LABEL_TIER_HOST_OUTPUTS]: "outputs" };
  expect(choose([newest, used], { [used.tags[0]!]: 1 })).toMatchObject({
    image: used.tags[0],
    envFingerprint: "env",
    hostOutputs: "outputs",
  });
});

test("an image whose name and labels disagree is nobody's", () => {
  const odd = [l2(), l2(), l1("new")];
  odd[0]!.labels = { ...odd[0]!.labels, [LABEL_TIER_KEY]: "0" };
  // An empty base label is enough to drop an image, even when its key and tag agree.
  odd[1]!.labels = { ...odd[1]!.labels, [LABEL_TIER_BASE]: "" };
  odd[2]!.labels = { ...odd[2]!.labels, [LABEL_TIER_KEY]: "0", [LABEL_TIER_TOOLCHAIN]: "0" };
  expect(choose(odd)).toBeNull();
});
