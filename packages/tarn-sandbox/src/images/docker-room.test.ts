/*
 * Serves a made-up Docker disk usage report over a Unix socket and checks how dockerRoom adds it
 * up. The sizes of 9,000 belong to things that must stay out, so that one counted by mistake would
 * stand out. The rest is split into the base image, what else the installation keeps, and the room
 * of its workspaces.
 */
import { createServer } from "node:http";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { LABEL_INSTALLATION, LABEL_TIER_PROJECT, LABEL_WORKSPACE } from "../adapters/docker/names.ts";
import { L0_BASE_IMAGE } from "./base/base-image.ts";
import { dockerRoom } from "./docker-room.ts";

/**
 * The first eight characters return in the repository and container names of the report below.
 */
const OWN = { [LABEL_INSTALLATION]: "12345678-own" };
const OTHER = { [LABEL_INSTALLATION]: "87654321-other" };

test("what images share counts once, and what others have does not count", async () => {
  const image = (RepoTags: string[] | null, Size: number, SharedSize: number, Labels: object | null) => {
    return { RepoTags, Size, SharedSize, Labels };
  };
  const ofProject = (project: string) => ({ ...OWN, [LABEL_TIER_PROJECT]: project });
  const inThread = (labels: object) => ({ ...labels, [LABEL_WORKSPACE]: "thread" });
  const usage = {
    Images: [
      image([L0_BASE_IMAGE], 1_000, 1_000, null),
      // Tools of 200, on which the project's files of 30 lie.
      image(["tarn-local-12345678/sb-l1-shop:a"], 1_200, 1_200, ofProject("shop")),
      image(["tarn-local-12345678/sb-l1-shop:b"], 1_230, 1_200, ofProject("shop")),
      image(["tarn-local-12345678/sb-l1-blog:a"], 1_005, 1_000, ofProject("blog")),
      image(["snapshot:mine"], 9_000, 1_200, ofProject("shop")),
      image(["tarn-local-87654321/sb-l1-shop:a"], 9_000, 1_000, OTHER),
    ],
    Containers: [
      { Names: ["/tarn-local-12345678-thread"], Labels: inThread(OWN), SizeRw: 7 },
      { Names: ["/from-snapshot"], Labels: inThread(OWN), SizeRw: 9_000 },
      { Names: ["/tarn-local-87654321-thread"], Labels: inThread(OTHER) },
    ],
    Volumes: [
      { Labels: inThread(OWN), UsageData: { Size: 40 } },
      { Labels: inThread(OWN), UsageData: { Size: -1 } },
      { Labels: OWN, UsageData: { Size: 3 } },
      { Labels: null, UsageData: { Size: 9_000 } },
    ],
  };
  const socket = join(await temporaryFolder(), "docker.sock");
  const server = createServer((_request, response) => response.end(JSON.stringify(usage))).listen(socket);
  onTestFinished(() => void server.close());
  const room = await dockerRoom(`unix://${socket}`);
  expect(room.base).toBe(1_000);
  // The tools take 1,200 - 1,000 = 200, once for both images of shop; 1,230 - 1,200 gives 30 and
  // 1,005 - 1,000 gives 5. The 3 is the volume without a workspace. For the thread, 7 of its
  // container and 40 of its volume make 47, and the size of -1 adds nothing.
  expect(room.of(OWN[LABEL_INSTALLATION]!)).toEqual({
    images: 200 + 30 + 5 + 3,
    workspaces: new Map([["thread", 47]]),
  });
});
