/*
 * Turns the state of a thread's preview into what the person reads about a new project: a heading,
 * a text, a list of steps and a hint. `starterAppOf` first reduces the preview to two flags and an
 * optional obstacle, and `starterGuidance` words these together with the project's kind and name.
 * An obstacle is dealt with first and cuts the list of steps short. Without one, the two flags
 * alone decide which steps appear and how far each has come. Nothing is kept between calls.
 */
import type { PreviewState } from "../../shell/services/environment/preview-service.ts";

/** How the app of a project that was just made comes up. */
export type StarterApp = {
  /** The sandbox runs, and the app has an address there. */
  hasPreview: boolean;
  /** It does not answer yet. */
  appStarting: boolean;
  /** Nothing comes up: there is no app yet, or it failed for the reason. */
  obstacle?: "no-apps" | { title: string; reason: string } | undefined;
};

/**
 * The flags and the obstacle lie flat beside the project's own fields, so a caller can spread the
 * result of `starterAppOf` in.
 */
export type StarterProject = StarterApp & {
  /** How the project came about: on a fresh sandbox, or from a template. */
  kind: "sandbox" | "template";
  projectName: string;
};

type StarterStep = {
  id: "code" | "sandbox" | "preview";
  state: "done" | "active" | "waiting" | "failed";
  title: string;
  text: string;
};

/**
 * Null, meaning that nothing is known yet, takes the default branch and reads like a sandbox that
 * is starting.
 */
export function starterAppOf(preview: PreviewState | null): StarterApp {
  switch (preview?.status) {
    case "none":
      return stuck("no-apps");
    case "invalid":
      return stuck({ title: "The app did not start", reason: preview.message });
    case "unavailable":
      return stuck({ title: "Sandbox not available", reason: preview.message });
    case "ready": {
      // Only the primary app counts; others may be up, but without a primary one the project is
      // treated as having no apps.
      const app = preview.apps.find(({ primary }) => primary);
      if (!app) return stuck("no-apps");
      // Has to come before the next check, which would take a stopped app for one that is still
      // starting. The reason shown is the service's failure, since the app itself has none to
      // tell.
      if (app.status === "stopped" && preview.serviceFailure)
        return stuck({ title: "The app did not start", reason: preview.serviceFailure });
      // Up with an address gives a preview and nothing starting; up with a null address gives
      // neither. A stopped app without a failed service counts as starting, and its address is not
      // offered yet.
      if (app.status !== "error" && app.status !== "exited")
        return { hasPreview: app.url !== null && app.status !== "stopped", appStarting: app.status !== "up" };
      // The app's own note takes precedence. Without one, an app "web" with exit code 1 reads "web
      // ended with exit 1. Its log says more.", and with a null code just "web ended."
      const ended = app.exitCode === null ? "ended" : `ended with exit ${app.exitCode}`;
      return stuck({ title: "The app did not start", reason: app.note ?? `${app.name} ${ended}. Its log says more.` });
    }
    default:
      return { hasPreview: false, appStarting: true };
  }
}

/**
 * Both flags are false with an obstacle, so `obstacle` must be looked at before them: by the flags
 * alone this would read as an app that runs without an address.
 */
function stuck(obstacle: NonNullable<StarterApp["obstacle"]>): StarterApp {
  return { hasPreview: false, appStarting: false, obstacle };
}

/** What the person reads while a project that was just made comes up. */
export function starterGuidance({ kind, projectName, hasPreview, appStarting, obstacle }: StarterProject) {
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
  // Tested before the other obstacles, which leaves an object with a title and a reason for the
  // branch below. Having no app is no failure, so the heading says "is ready" and the list ends
  // with the code step.
  if (obstacle === "no-apps") {
    const text = "It has no apps yet, so there is nothing to start.";
    return { heading: `${projectName} is ready`, text, steps: [code], hint };
  }
  const begun = fresh
    ? "We started a fresh sandbox for this project."
    : "We created this project from the template and started its sandbox.";
  // The failure takes the place of the sandbox step, and no preview step follows, as there is
  // nothing to wait for.
  if (obstacle) {
    const text = `${begun} Start it again in Environment once the cause is mended, or ask the agent to look.`;
    const failed: StarterStep = { id: "sandbox", state: "failed", title: obstacle.title, text: obstacle.reason };
    return { heading: `${projectName} did not start`, text, steps: [code, failed], hint };
  }
  // Holds only because obstacles have returned above; with one of them, `appStarting` is false as
  // well.
  const running = !appStarting;
  // An app that is up without an address ends with these two steps, both done. While it starts,
  // the preview step is added even if no address is known yet.
  const steps = [code, sandboxStep({ hasPreview, running })];
  // An app without a port has nothing to look at.
  if (hasPreview || !running) steps.push(previewStep({ hasPreview, running }));
  return {
    heading: running ? `${projectName} is running` : `${fresh ? "Starting" : "Preparing"} ${projectName}`,
    text: running ? begun : `${begun} The live preview opens beside this conversation as soon as the app is ready.`,
    steps,
    hint,
  };
}

type Progress = Pick<StarterApp, "hasPreview"> & { running: boolean };

/**
 * Active only while there is neither a preview nor a running app. An address alone is enough for
 * "done", because the sandbox must be up to have one; the text then speaks of the sandbox and not
 * yet of the app.
 */
function sandboxStep({ hasPreview, running }: Progress): StarterStep {
  if (!hasPreview && !running)
    return {
      id: "sandbox",
      state: "active",
      title: "Sandbox starting",
      text: "Tarn is setting up the code and launching the app.",
    };
  const text = running ? "The app is running in this thread’s own sandbox." : "This thread’s own sandbox is up.";
  return { id: "sandbox", state: "done", title: "Sandbox running", text };
}

/**
 * `running` is tested first, and the caller asks for this step in that case only with a preview.
 * Before that, the address decides: with one the step is active, without one it waits for the
 * sandbox step.
 */
function previewStep({ hasPreview, running }: Progress): StarterStep {
  if (running)
    return { id: "preview", state: "done", title: "Preview ready", text: "Open the live preview to see the app." };
  return hasPreview
    ? {
        id: "preview",
        state: "active",
        title: "Preview starting",
        text: "The app and its services are starting. The preview shows the app once it responds.",
      }
    : {
        id: "preview",
        state: "waiting",
        title: "Preview waiting",
        text: "The preview opens on its own when the app becomes available.",
      };
}
