export type StarterProject = {
  /** How the project came about: on a fresh sandbox, or from a template. */
  kind: "sandbox" | "template";
  projectName: string;
  hasPreview: boolean;
  appStarting: boolean;
};

type StarterStep = {
  id: "code" | "sandbox" | "preview";
  state: "done" | "active" | "waiting";
  title: string;
  text: string;
};

/** What the person reads while a project that was just made comes up. */
export function starterGuidance({ kind, projectName, hasPreview, appStarting }: StarterProject) {
  const fresh = kind === "sandbox";
  const ready = hasPreview && !appStarting;
  const steps: StarterStep[] = [
    {
      id: "code",
      state: "done",
      title: fresh ? "Workspace ready" : "Template copied",
      text: fresh
        ? "The code for this project is checked out on a branch of its own."
        : "Your starter project is now attached to this thread.",
    },
    hasPreview
      ? {
          id: "sandbox",
          state: "done",
          title: "Sandbox running",
          text: ready ? "The app is running in this thread’s own sandbox." : "This thread’s own sandbox is up.",
        }
      : {
          id: "sandbox",
          state: "active",
          title: "Sandbox starting",
          text: "Tarn is setting up the code and launching the app.",
        },
    previewStep(hasPreview, ready),
  ];
  return {
    heading: `${fresh ? "Starting" : "Preparing"} ${projectName}`,
    text: fresh
      ? "We started a fresh sandbox for this project. The live preview opens beside this conversation as soon as the app is ready."
      : "We created this project from the template and started its sandbox. The live preview opens beside this conversation as soon as the app is ready.",
    steps,
    hint: fresh
      ? "Look around first. When you know what you want to change, use the composer below — your first message names this thread."
      : "When you are ready, use the composer below to ask about or change this project.",
  };
}

function previewStep(hasPreview: boolean, ready: boolean): StarterStep {
  if (ready) {
    return { id: "preview", state: "done", title: "Preview ready", text: "Open the live preview to see the app." };
  }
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
