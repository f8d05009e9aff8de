/*
 * Makes the attachments and usage readings that the gallery shows, all fixed when the module
 * loads. `produced` starts from a plain screenshot and lays the given fields over it, while
 * `picture` draws an SVG into a `data:` URL, so that images need no file and no request.
 */
import type { LocalRunAttachment } from "#ipc/artifacts.ts";

/**
 * Encoding keeps `<`, `>` and spaces from breaking the URL. The height stays 400, so the default
 * 640 lies wide and a width of 300 stands upright.
 */
const picture = (colour: string, width = 640) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns='http://www.w3.org/2000/svg' width='${width}' height='400'><rect width='${width}' height='400' fill='${colour}'/><circle cx='90' cy='90' r='40' fill='white'/></svg>`,
  )}`;

let made = 0;
/**
 * `fields` comes last and wins, even with `null`: `segment: null` takes an attachment out of
 * "Cart". What is left out keeps the default, so a document without a `url` still has the green
 * picture behind it. Ids count up in the order of the calls, which makes the six coloured pictures
 * `produced-3` to `produced-8`.
 */
const produced = (fields: Partial<LocalRunAttachment>): LocalRunAttachment => ({
  id: `produced-${++made}`,
  kind: "screenshot",
  url: picture("seagreen"),
  contentType: null,
  sizeBytes: null,
  segment: "Cart",
  durationMs: null,
  posterUrl: null,
  title: null,
  summary: null,
  checks: [],
  failed: false,
  error: null,
  narrated: false,
  captions: [],
  provider: null,
  model: null,
  costUsd: null,
  createdAt: "2026-06-18T11:10:00.000Z",
  ...fields,
});
/**
 * Shared by two attachments; the failed one copies it with `ok: false`, so the other still passes.
 */
const tax = { ok: true, label: "The total holds the tax" };

/** What a run can produce. */
export const recordedAttachments: readonly LocalRunAttachment[] = [
  produced({ failed: true, error: "The page did not load.", checks: [{ ...tax, ok: false }] }),
  produced({ checks: [tax, { ok: true, label: "Two hats are in the cart" }] }),
  ...["steelblue", "peru", "slategray", "olive", "teal", "indianred"].map((colour) =>
    produced({ url: picture(colour) }),
  ),
  produced({
    kind: "video",
    url: "data:video/mp4,",
    posterUrl: picture("darkslategray"),
    durationMs: 72_000,
    summary: "Puts two hats into the cart, changes the country and looks at the total.",
    narrated: true,
  }),
  produced({ segment: null, kind: "generated_image", url: picture("rebeccapurple", 300), title: "A hat in the rain" }),
  produced({ segment: null, kind: "web_artifact", url: "/a/prices", title: "Prices of all hats, by country" }),
  produced({ segment: null, kind: "document", title: "quarterly-report.xlsx", sizeBytes: 48_200 }),
  produced({ segment: null, kind: "document", contentType: "application/pdf" }),
  produced({ segment: null, kind: "video", failed: true }),
];

/** Two readings of what a subscription has left. */
export const recordedUsage = {
  claude: {
    planType: "Max",
    checkedAt: "2026-06-18T11:10:00.000Z",
    windows: [
      { label: "Current session", usedPercent: 37.25, resets: "at 15:00" },
      { label: "Current week", usedPercent: 92, resets: null },
    ],
  },
  codex: {
    allowed: null,
    limitReached: null,
    planType: "pro",
    checkedAt: "2026-06-18T11:10:00.000Z",
    primary: { usedPercent: 100, windowDurationMins: 300, resetsAt: 1_781_790_000 },
    secondary: { usedPercent: 12, windowDurationMins: 10_080, resetsAt: null },
    additionalLimits: [],
    resetCreditsAvailable: 1,
  },
};
