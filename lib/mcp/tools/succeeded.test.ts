/*
 * Checks that the web artifact and narration tools turn a refusing answer into an error with its
 * message, and pass a good answer on unchanged.
 */
import { expect, test } from "vitest";
import { artifactTools } from "./artifacts.ts";
import { videoTools } from "./video.ts";

test("a page that is refused, and a voice that can't be bought, fail the call", async () => {
  // Plays the route: the returned function ignores the fields it is sent and adds the message.
  const refusing = (answer: object) => async () => ({ ...answer, message: "Not so." });
  const { publish_web_artifact: publish, get_web_artifact: get } = artifactTools;
  await expect(publish.call({}, refusing({ status: "invalid" }))).rejects.toThrow("Not so.");
  await expect(get.call({}, refusing({ status: "not_found" }))).rejects.toThrow("Not so.");
  await expect(videoTools.video_narrate.call({}, refusing({ ok: false }))).rejects.toThrow("Not so.");
  expect(await publish.call({}, async () => ({ status: "created" }))).toEqual({ status: "created" });
});
