/*
 * Has a scripted agent make a film by following the guide's own code, then measures the film to
 * see that sound and pictures agree. Each request of the model takes one step from a list:
 * capture, narrate, add music, cut, look, hand over, measure and publish. The step that cuts reads
 * the capture paths out of the request, as they are known only by then. After the run, the tool
 * results are picked by their position and compared with the times that the narration reported.
 */
import { expect, onTestFinished, test } from "vitest";
import { buildWav, PCM_FORMAT } from "#lib/capture/narration/wav.ts";
import { VIDEO_GUIDE } from "#lib/video-kit/guide.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { PATIENCE_MS } from "#test/patience.ts";
import { speechService } from "#test/speech-service.ts";

const FOLDER = "/workspace/.tarn/video/hats";
/** Ten scenes of this take about a minute. */
const SCENES = Array.from({ length: 10 }, (_, index) => String(index + 1).padStart(2, "0"));
const WORDS =
  "These hats are made of the finest wool, and they keep the rain away from you for as long as you like them.";

/** What the guide has the agent save and run, as it stands there. */
const guideCode = (language: string) =>
  Array.from(VIDEO_GUIDE.matchAll(new RegExp(`\`\`\`${language}\n(.*?)\`\`\``, "gs")), ([, code]) => code!);
/**
 * Taken by position: the first Python block and the first three shell blocks of the guide. Another
 * block put before them there would shift what runs here.
 */
const [program] = guideCode("python");
const [cut, look, handOver] = guideCode("bash");

/** Tells when the picture changes, and when a silence ends. */
const MEASURE = `ffmpeg -i film.mp4 -vf "select='gt(scene,0.2)',showinfo" -af silencedetect=n=-30dB:d=0.2 -f null - 2>&1 |
  grep -oE 'pts_time:[0-9.]+|silence_end: [0-9.]+'`;

describeWith(
  ["Codex and Claude Code", "a Docker engine", "Chromium", "the package registry"],
  "an agent in a container",
  () => {
    test("makes a film of a minute by the guide, whose pictures change with the words", async () => {
      // Sixty seconds at two bytes a sample. All bytes are zero, so the music doesn't fill the
      // pauses that `MEASURE` looks for.
      const music = buildWav(PCM_FORMAT, Buffer.alloc(2 * 60 * PCM_FORMAT.sampleRate));
      const service = await speechService(({ path }) => (path.startsWith("/v1/music") ? { body: music } : undefined));
      const use = (tool: string, input: object = {}) => ({ tools: [{ tool, input }] });
      // Each command changes to the film's folder by itself and so doesn't depend on where the one
      // before it ended.
      const run = (command: string) => use("Bash", { command: `cd ${FOLDER}\n${command}`, timeoutMs: 2 * PATIENCE_MS });
      const colour = (name: string) => ({
        steps: [{ kind: "evaluate", expression: `document.body.style.background = "${name}"` }],
      });
      // The order is tied to the positions by which the results are read below. A step added here
      // moves them.
      const steps = [
        () => use("BrowserCapture", colour("gold")),
        () => use("BrowserCapture", { ...colour("navy"), record: true }),
        () => use("video_kit"),
        () => use("video_narrate", { script: SCENES.map(() => WORDS).join("\n\n"), name: "Hats" }),
        () => use("video_music", { description: "Calm piano", seconds: 60, name: "Hats" }),
        (told: string) => {
          // The request is searched as JSON text, so a path ends before a quote or a backslash.
          // The earlier tool results in it hold both files.
          const [still] = /[^"\\]+\/captures\/[^"\\]+\.jpg/.exec(told)!;
          const [recording] = /[^"\\]+\/captures\/[^"\\]+\.webm/.exec(told)!;
          // Stills and recordings take turns: index 0 gives shot-01.jpg and index 1 gives
          // shot-02.webm, so neighbouring scenes differ in colour.
          const shots = SCENES.map((scene, index) =>
            index % 2 === 0 ? `cp ${still} shot-${scene}.jpg` : `cp ${recording} shot-${scene}.webm`,
          );
          // The quoted END keeps the shell from expanding anything in the program. The program
          // brings its own last line break, so END stands alone on its line.
          return run(`${shots.join("\n")}\ncat >cut.py <<'END'\n${program}END\n${cut}`);
        },
        () => run(look!),
        () => run(handOver!),
        () => run(MEASURE),
        () => use("publish_web_artifact", { dir: ".artifacts/hats", title: "Hats" }),
        () => ({ text: "Done." }),
      ];
      const { controller, dataDir, projectId } = await controllerWithAgents(
        ({ body }) => steps.shift()?.(JSON.stringify(body)),
        {
          variables: {
            TARN_LOCAL_KEYS_FROM_ENVIRONMENT: "1",
            ELEVENLABS_API_KEY: "sk_0123456789",
            TARN_ELEVENLABS_BASE_URL: service.url,
          },
        },
      );
      onTestFinished(async () => {
        await controller.kill();
        await removeContainersOf(dataDir);
      });
      const conversation = new Conversation(controller);
      const intent = { prompt: "Make a film about our hats", engineId: "claude-code:sonnet", mode: "implementing" };
      const start = { threadId: conversation.threadId, projectId, place: "sandbox", intent };
      const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
      conversation.follow(firstRun.id);
      await conversation.ended(firstRun.id);

      // Results hold JSON within JSON. Without the backslashes the inner quotes are plain, and an
      // escaped line break is just the letter n, so a dot in a pattern can run across lines.
      const results = conversation
        .events(firstRun.id)
        .flatMap((event) => (event.kind === "tool.result" ? [JSON.stringify(event.data).replaceAll("\\", "")] : []));
      // The first three results are the two captures and `video_kit`. The gaps pass over the
      // music, the cut and the handing over.
      const [narrated, , , looked, , measured, published] = results.slice(3) as string[];
      expect(looked).toMatch(/codec_name=h264.*codec_name=aac.*duration=59\.4/);
      expect(published).toContain('"publishedFiles":["film.mp4","index.html"]');
      const numbers = (text: string, pattern: RegExp) =>
        Array.from(text.matchAll(pattern), ([, number]) => Number(number));
      // The narration reports milliseconds and ffmpeg seconds: 6000 becomes 6.
      const begins = numbers(narrated!, /"at":(\d+)/g).map((ms) => ms / 1_000);
      const speaks = numbers(measured!, /silence_end: ([\d.]+)/g);
      const changes = numbers(measured!, /pts_time:([\d.]+)/g);
      expect(begins).toHaveLength(SCENES.length);
      // Each scene's speech has to start where a silence ends, within a tenth of a second. The
      // pictures are checked at indexes 2, 4, 6 and 8, where a still follows a recording. The
      // first scene has no picture before it to change from.
      for (const [index, at] of begins.entries()) {
        expect(Math.abs(speaks[index]! - at)).toBeLessThan(0.1);
        // A recording begins with the page as it was before.
        if (index > 0 && index % 2 === 0)
          expect(Math.min(...changes.map((time) => Math.abs(time - at)))).toBeLessThan(0.1);
      }
    });
  },
);
