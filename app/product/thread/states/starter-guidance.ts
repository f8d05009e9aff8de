/*
 * Turns the state of a thread's preview into a heading, a text, steps and a hint for a new
 * project. `starterAppOf` reduces the preview to one of four states, and only the failed one
 * carries a title and a reason. `starterGuidance` returns early with the code step alone when
 * there is no app; otherwise it lists code, sandbox and preview in this order, and the last two
 * are worded from the same state. Nothing is kept between calls.
 */
import type { PreviewState } from "../../shell/services/environment/preview-service.ts";

/** How the app of a project that was just made comes up. */
export type StarterApp =
  | { state: "starting" | "ready" }
  /** Nothing comes up: there is no app yet, or it failed for the reason. */
  | { state: "none" }
  | { state: "failed"; title: string; reason: string };

export type StarterProject = {
  /** How the project came about: on a fresh sandbox, or from a template. */
  kind: "sandbox" | "template";
  projectName: string;
  app: StarterApp;
};

type StarterStep = {
  id: "code" | "sandbox" | "preview";
  state: "done" | "active" | "waiting" | "failed";
  title: string;
  text: string;
};

/**
 * Null takes the default branch, so a preview that is not known yet reads as starting. Messages of
 * an invalid or unavailable preview are passed on as the reason.
 */
export function starterAppOf(preview: PreviewState | null): StarterApp {
  switch (preview?.status) {
    case "none":
      return { state: "none" };
    case "invalid":
      return { state: "failed", title: "The app did not start", reason: preview.message };
    case "unavailable":
      return { state: "failed", title: "Sandbox not available", reason: preview.message };
    case "ready": {
      // The primary app speaks for the whole project; without one the result is the same as for a
      // preview with no apps.
      const app = preview.apps.find(({ primary }) => primary);
      if (!app) return { state: "none" };
      // Ready takes both the status and an address, since the ready texts invite the person to
      // open the live preview.
      if (app.status === "up" && app.url) return { state: "ready" };
      // Whatever has neither failed nor ended counts as starting, a stopped app included. Past
      // this line only "error" and "exited" remain.
      if (app.status !== "error" && app.status !== "exited") return { state: "starting" };
      // Used only when the app has no note: "web" with exit code 2 reads "web ended with exit 2.
      // Its log says more.", and with a null code the number is left out.
      const ended = app.exitCode === null ? "ended" : `ended with exit ${app.exitCode}`;
      return {
        state: "failed",
        title: "The app did not start",
        reason: app.note ?? `${app.name} ${ended}. Its log says more.`,
      };
    }
    default:
      return { state: "starting" };
  }
}

/** What the person reads while a project that was just made comes up. */
export function starterGuidance({ kind, projectName, app }: StarterProject) {
  const fresh = kind === "sandbox";
  const hint = fresh
    ? "Look around first. When you know what you want to change, use the composer below — your first message names this thread."
    : "When you are ready, use the composer below to ask about or change this project.";
  const code: StarterStep = {
    id: "code",
    state: "done",
    title: fresh ? "Workspace ready" : "Template copied",
    text: fresh
      ? "The code for this project is checked out on a branch of its own."
      : "Your starter project is now attached to this thread.",
  };
  // Returns before the other steps are built, so the sandbox and preview steps never have to word
  // a project without apps.
  if (app.state === "none") {
    const text = "It has no apps yet, so there is nothing to start.";
    return { heading: `${projectName} is ready`, text, steps: [code], hint };
  }
  // The two kinds differ in wording alone; the number of steps and their states depend on `app`.
  const begun = fresh
    ? "We started a fresh sandbox for this project."
    : "We created this project from the template and started its sandbox.";
  return {
    heading: app.state === "ready" ? `${projectName} is running` : `${fresh ? "Starting" : "Preparing"} ${projectName}`,
    text: app.state === "ready" ? begun : `${begun} You can open the app from here as soon as it is ready.`,
    steps: [code, sandboxStep(app), previewStep(app)],
    hint,
  };
}

/**
 * The failed case comes first because only it has a title and a reason, which the type check makes
 * available here. For the rest, ready means done and starting means active.
 */
function sandboxStep(app: StarterApp): StarterStep {
  if (app.state === "failed") return { id: "sandbox", state: "failed", title: app.title, text: app.reason };
  return app.state === "ready"
    ? {
        id: "sandbox",
        state: "done",
        title: "Sandbox running",
        text: "The app is running in this thread’s own sandbox.",
      }
    : {
        id: "sandbox",
        state: "active",
        title: "Sandbox starting",
        text: "Tarn is setting up the code and launching the app.",
      };
}

/**
 * Looks at the state alone: done when ready, and waiting in any other case. It has no active state
 * of its own, as the sandbox step shows the progress.
 */
const previewStep = ({ state }: StarterApp): StarterStep =>
  state === "ready"
    ? { id: "preview", state: "done", title: "Preview ready", text: "Open the live preview to see the app." }
    : {
        id: "preview",
        state: "waiting",
        title: "Preview waiting",
        text: "The preview can be opened when the app becomes available.",
      };
