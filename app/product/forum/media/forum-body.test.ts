/*
 * Runs single lines through `forumLinkKind` and whole posts through `splitForumBody`. Both tables
 * build on one attachment address, which stands bare in some posts and inside the JSON of a fenced
 * block in others.
 */
import { expect, test } from "vitest";
import { forumLinkKind, splitForumBody } from "./forum-body.ts";

/**
 * Artifact and attachment paths match only with 36 hex digits and hyphens; with a shorter id their
 * rows would give null.
 */
const id = "9b2f6a10-0000-4000-8000-00000000000a";
const file = `/api/forum/attachments/${id}`;
const embed = { url: file, kind: "image", title: "Map" } as const;
const json = JSON.stringify(embed);

// The kind comes from the path without its query, so `Film.MP4?x=1` is still a video.
test.each<[string, ReturnType<typeof forumLinkKind>]>([
  [` ![Map](${file}) `, { url: file, kind: "attachment", title: "Map" }],
  [`See ![Map](${file})`, null],
  ["https://example.com/Film.MP4?x=1", { url: "https://example.com/Film.MP4?x=1", kind: "video", title: "Attachment" }],
  [`<https://example.com/a.pdf>`, { url: "https://example.com/a.pdf", kind: "pdf", title: "Attachment" }],
  [`[](/a/${id}?revision=2)`, { url: `/a/${id}?revision=2`, kind: "artifact", title: "Attachment" }],
  ["http://example.com/a.png", null],
  ["https://example.com/page", null],
  ["/etc/passwd.png", null],
])("the line %j is %j", (line, found) => {
  expect(forumLinkKind(line)).toEqual(found);
});

// "as written" stands for the whole body as one text segment. An unclosed fence, for one, runs to
// the last line, as `~~~` does not close backticks.
test.each<[name: string, body: string, segments: (string | { embed: unknown })[]]>([
  ["between words", `Look:\n\`\`\`tarn-embed\n${json}\n\`\`\`\nWell?`, ["Look:", { embed }, "Well?"]],
  ["whose block holds a shorter fence", `\`\`\`\` tarn-embed \n${json}\n\`\`\`\`\`  `, [{ embed }]],
  ["of an unknown kind", `~~~tarn-embed\n${json.replace("image", "movie")}\n~~~`, ["as written"]],
  ["that is not closed", `\`\`\`tarn-embed\n${json}\n~~~`, ["as written"]],
  ["in other code", `\`\`\`\`md\n\`\`\`tarn-embed\n${json}\n\`\`\`\n${file}\n\`\`\`\``, ["as written"]],
  ["below code in a sentence", `\`\`\`x\`\`\` and\n${file}`, ["```x``` and", { embed: forumLinkKind(file) }]],
  ["beside another", `${file}\n${file}`, [{ embed: forumLinkKind(file) }, { embed: forumLinkKind(file) }]],
])("an embed %s", (_name, body, expected) => {
  const segments = splitForumBody(body);
  const found = segments.map((segment) => (segment.kind === "embed" ? { embed: segment.embed } : segment.content));
  expect(found).toEqual(expected.map((part) => (part === "as written" ? body : part)));
  // Joined by line breaks, the segments must give back the post exactly, so no fence or line may
  // be lost.
  expect(segments.map(({ content }) => content).join("\n")).toBe(body);
});
