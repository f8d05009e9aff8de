/*
 * Builds what the pane shows from one status, along one of two paths: an environment with nothing
 * to show gets a message and empty lists, a ready one gets cards, ports, notices, secrets and
 * perhaps a start button. Everything is derived from the status passed in, so label, button and
 * notices of one view agree with each other. The cards are built first, since the starting note is
 * read from them.
 */
import type { EnvironmentStatus } from "#ipc/environment.ts";
import { type EnvironmentCard, environmentCards, facts } from "./environment-cards.ts";
import type { ReadyEnvironment } from "./environment-client.ts";
import { environmentSecrets } from "./environment-secrets.ts";

export const PORTS_PENDING =
  "apps.yml declares ports the sandbox does not publish yet. They apply with the next start of an app, once no run or terminal uses the sandbox.";

type EmptyEnvironment = Exclude<EnvironmentStatus, ReadyEnvironment>;
/**
 * Follows from the two views below; testing "present" tells them apart, which is why both mark it
 * "as const".
 */
export type EnvironmentView = ReturnType<typeof environmentView>;

/** What the Environment pane shows of a thread's sandbox. */
export function environmentView(status: EnvironmentStatus) {
  return status.state === "ready" ? readyView(status) : emptyView(status);
}

function emptyView(status: EmptyEnvironment) {
  const { state } = status;
  return {
    envConfigDivergence: status.envConfigDivergence,
    present: false as const,
    statusLabel: state === "none" ? "no apps.yml" : state === "not-prepared" ? "no workspace yet" : state,
    empty: "message" as const,
    message: emptyMessage(status),
    lacksApps: lacksApps(status),
    facts: [],
    cards: [],
    ports: [],
  };
}

/** Nobody has declared the project's apps, which its agent can do. */
export const lacksApps = ({ state, message }: EmptyEnvironment): boolean => state === "none" && !message;

/** Why an environment has nothing to show. */
export function emptyMessage(status: EmptyEnvironment): string {
  return status.message ?? "No apps declared in apps.yml. Ask the agent to set up this project’s environment.";
}

function readyView(status: ReadyEnvironment) {
  const { apps, services, workspaceContainer, runtime } = status;
  const cards = environmentCards(status);
  const secrets = environmentSecrets(status);
  // The runtime alone does not say that the container is up, so "workspace only" needs both.
  const containerRuns = workspaceContainer === "running";
  const workspaceOnly = runtime === "workspace" && containerRuns;
  const asleep = status.asleep !== undefined;
  const hasProcesses = apps.length > 0 || services.some(({ kind }) => kind !== null);
  // Services whose kind is null are no processes here: they neither make the environment startable
  // nor count as stopped.
  const processes = [...apps, ...services.filter(({ kind }) => kind !== null)];
  // Something is missing from an environment that otherwise runs. With one app running and another
  // stopped, this is true and the button asks for everything.
  const lacksSome = containerRuns && runtime === "full" && processes.some((one) => one.status === "stopped");
  // The two reasons never hold together: lacksSome needs the full runtime in a running container,
  // startsOnDemand a workspace runtime or a container that is not running. In the second case
  // "everything" is false.
  const canStart = hasProcesses && (lacksSome || startsOnDemand(status));

  return {
    envConfigDivergence: status.envConfigDivergence,
    present: true as const,
    statusLabel: asleep ? "asleep" : workspaceOnly ? "workspace only" : workspaceContainer,
    workspaceOnly,
    asleep,
    ...(canStart && { setupAction: { label: "Start environment", everything: lacksSome } }),
    location: {
      label: "Local",
      kind: "desktop",
      detail: "Docker",
      title: "Runs in this thread’s local Docker sandbox",
    },
    facts: facts({ Status: workspaceContainer, Configuration: status.path }),
    cards,
    ports: apps.map(({ name, port, hostUrl }) => ({ name, port, nodePort: null, url: hostUrl })),
    startingNote: startingNote(runtime, cards),
    notices: notices(status),
    warnings: [
      ...(status.warnings ?? []),
      ...status.unsupported.map((feature) => `Not available for this environment: ${feature}.`),
    ],
    missingSecrets: secrets.filter(({ saved }) => saved.length === 0),
    savedSecrets: secrets.filter(({ saved }) => saved.length > 0),
  };
}

/** Without a runtime state nothing starts on demand. */
export function startsOnDemand({ runtime, workspaceContainer }: ReadyEnvironment): boolean {
  return runtime === "workspace" || (runtime === "full" && workspaceContainer !== "running");
}

function startingNote(runtime: ReadyEnvironment["runtime"], cards: EnvironmentCard[]): string | null {
  if (runtime === "starting") return "Starting services, setup and apps…";
  // A running setup is labelled "running" and not "starting", so it has to be recognised by its
  // kind and its process.
  const starts = cards.some(
    (card) => card.statusLabel === "starting" || (card.kind === "setup" && card.processRunning),
  );
  return starts ? "Starting apps, services or setup…" : null;
}

/**
 * The texts come out in the order they are pushed, and the last one is always there, so the list
 * is never empty.
 */
function notices({ portsPending, asleep, workspaceContainer, apps, idle }: ReadyEnvironment): string[] {
  const texts: string[] = [];
  if (portsPending) texts.push(PORTS_PENDING);
  // At most one of these three applies. Sleep is tested first, so a sleeping sandbox gets the text
  // that explains why it stopped and not the plain one about a container that is not running.
  if (asleep?.reason === "archived") {
    texts.push(
      "Tarnwick stopped this sandbox because its thread is archived. Its files and services’ data are kept, but not what was installed in its container; Start environment sets it up again.",
    );
  } else if (asleep) {
    texts.push(
      "Tarnwick stopped this sandbox after a while without use to save resources. Its files and services’ data are kept; Start environment, a new message or the Preview wakes it.",
    );
  } else if (workspaceContainer !== "running" && apps.length > 0) {
    texts.push("The sandbox is not running. Starting an app starts it.");
  }
  if (idle.length > 0) texts.push(`No startup command: ${idle.join(", ")}.`);
  texts.push("Apps and services are declared in apps.yml. Ask the agent in this thread to change them.");
  return texts;
}
