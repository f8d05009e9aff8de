/*
 * Writes the Dockerfile of the virtual screen's image and names the image after that text. Its
 * scripts and settings are put into the text itself, one build step each, so a change to one of
 * them changes the text. The tag is a hash of the whole text, which gives an edited image a new
 * name and lets an unchanged one keep its own.
 */
import { sandboxFile } from "../sandbox-file.ts";
import { embeddedFile } from "./embedded-file.ts";

const PACKAGES = [
  "xvfb",
  "openbox",
  "x11vnc",
  "novnc",
  "websockify",
  "socat",
  "xdotool",
  "wmctrl",
  "x11-utils",
  "ffmpeg",
  "python3",
  "fonts-dejavu-core",
  "fonts-liberation",
  "ca-certificates",
  "tini",
];

/**
 * Holds single quotes only, since it is set between double quotes in the JSON form of `CMD`.
 */
const HEALTH_CHECK =
  "import sys, urllib.request; sys.exit(urllib.request.urlopen('http://127.0.0.1:6090/health', timeout=2).status != 200)";

/**
 * `embeddedFile` returns a whole `RUN` line, so the `chmod` joins the same build step.
 */
function placeFile(name: string, path: string, mode: string): string {
  return `${embeddedFile(sandboxFile(`definition/desktop-sidecar/${name}`), path)} && chmod ${mode} ${path}`;
}

/** From what the image of the virtual screen is built. */
export const DESKTOP_SIDECAR_DOCKERFILE = `FROM debian:bookworm-slim
RUN apt-get update \\
  && DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends ${PACKAGES.join(" ")} \\
  && rm -rf /var/lib/apt/lists/* \\
  && fc-cache -f
${placeFile("entrypoint.sh", "/usr/local/bin/desktop-entrypoint", "755")}
${placeFile("control.py", "/usr/local/lib/desktop/control.py", "644")}
${placeFile("openbox.xml", "/etc/xdg/openbox/rc.xml", "644")}
${placeFile("view.html", "/usr/share/novnc/index.html", "644")}
ENV DISPLAY=:0 DESKTOP_GEOMETRY=1280x800 DESKTOP_RECORDINGS=/tmp/desktop-recordings
HEALTHCHECK --interval=5s --timeout=3s --start-period=5s --retries=5 CMD ["python3", "-c", "${HEALTH_CHECK}"]
ENTRYPOINT ["tini", "--", "/usr/local/bin/desktop-entrypoint"]
`;

/** Changes with every character of a text. */
export function contentTag(text: string): string {
  // Two seeds give two 32-bit hashes. Each is padded to 8 digits, so 0x7b becomes "0000007b" and
  // the tag has 16 digits whatever the text.
  return [2_166_136_261, 789_265_437].map((seed) => fnv1a(text, seed).toString(16).padStart(8, "0")).join("");
}

function fnv1a(text: string, seed: number): number {
  let hash = seed;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619);
  // `Math.imul` gives signed numbers. This makes -1 into 0xffffffff, so that no minus sign gets
  // into the tag.
  return hash >>> 0;
}

export const DESKTOP_SIDECAR_IMAGE = `tarn/desktop-sidecar:${contentTag(DESKTOP_SIDECAR_DOCKERFILE)}`;
