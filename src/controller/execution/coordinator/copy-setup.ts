/*
 * Gets a thread's copy of the project and its container ready in a fixed order: workspace, image,
 * toolchain, sandbox, then tools, services and apps. The workspace that prepare receives goes into
 * the sandbox step, and both go into the apps step. Each step waits through
 * control.unlessCancelled and reports through the shared steps object: begin opens it, announce or
 * reveal brings it before the person, finish or fail closes it. A rejected call ends the chain,
 * while a failed toolchain, tool, service or app is only noted.
 */
import type { AppsReport } from "#sandbox/sandboxes/run-hooks.ts";
import type { ReadyPlace, RunSetup } from "./run-setup.ts";
import type { ContainerStep, ContainerWork, CoordinatorOptions, RunSandbox, RunWorkspace } from "./services.ts";

const COPY_LABELS = { folder: "Preparing local folder", repository: "Refreshing code" };
const RENEWED = "Made anew: earlier changes that were not committed are gone";
const NO_TOOLCHAIN =
  "The toolchain image could not be built, so the sandbox starts from the closest image there is and installs the tools itself.";

/** Makes a thread's own copy of the project ready for a run, and its container with all that runs in there. */
export class CopySetup {
  readonly #options: CoordinatorOptions;
  readonly #setup: RunSetup;

  constructor(options: CoordinatorOptions, setup: RunSetup) {
    this.#options = options;
    this.#setup = setup;
  }

  async prepare(): Promise<ReadyPlace> {
    const { control, mark, steps } = this.#setup;
    // The image work starts here but is awaited only after the workspace, so the two run side by
    // side. Its step cannot begin yet, since the workspace step comes first.
    const image = this.#beginImage();
    const workspace = await this.#workspace();
    control.workspaceId = workspace.id;
    mark("workspace");
    await image();
    mark("image");
    await this.#toolchain();
    mark("toolchain");
    const sandbox = await this.#sandbox(workspace);
    mark("sandbox");
    const apps = await this.#apps(workspace, sandbox);
    // Comes after the last step, because only then is it known whether any of them had work to
    // show.
    steps.tellReuse();
    return { target: { place: "sandbox", container: sandbox.container }, root: workspace.hostPath, sandbox, apps };
  }

  /** Starts with the image at once, since it may take longest. Gives the step that waits for it. */
  #beginImage(): () => Promise<void> {
    const { control, steps } = this.#setup;
    let latest: string | undefined;
    const show = () => {
      // Progress may arrive while the workspace step is still current. It is then only kept in
      // latest, and the show() after steps.begin brings out the newest note.
      if (latest === undefined || !steps.isCurrent("image")) return;
      this.#showActivity(latest);
      steps.announce("image", { note: latest });
    };
    const ensuring = control.begin(
      this.#options.ensureImage((progress) => {
        if (progress === latest) return;
        latest = progress;
        show();
      }),
    );
    return async () => {
      steps.begin("image", "Preparing the base image");
      show();
      const { built } = await control.unlessCancelled(ensuring);
      if (built) steps.reveal();
      steps.finish();
    };
  }

  async #workspace(): Promise<RunWorkspace> {
    const { control, resume, run, steps } = this.#setup;
    steps.begin("workspace", COPY_LABELS.repository, "prep");
    const onCopy = (source: RunWorkspace["source"]) => steps.announce("workspace", { label: COPY_LABELS[source] });
    const workspace = await control.unlessCancelled(this.#options.workspace(run.threadId, { resume, onCopy }));
    const { copied, leftBehind, renewed, source } = workspace;
    // The step began with the repository label, so a copied folder needs its own label here even
    // if onCopy was not called.
    if (copied || leftBehind) steps.reveal(COPY_LABELS[source]);
    steps.finish(leftBehind ? `Not in the thread’s copy: ${leftBehind}` : renewed ? RENEWED : undefined);
    return workspace;
  }

  async #toolchain(): Promise<void> {
    const { control, run, steps } = this.#setup;
    const { toolchain } = this.#options;
    if (!toolchain) return;
    const label = "Building the project’s toolchain image";
    steps.begin("toolchain", label);
    const outcome = await control.unlessCancelled(
      toolchain(run.threadId, (note) => {
        this.#showActivity(`${label}: ${note}`);
        steps.announce("toolchain", { note });
      }),
    );
    if (outcome === "failed") steps.fail(NO_TOOLCHAIN);
    else steps.finish();
  }

  async #sandbox(workspace: RunWorkspace): Promise<RunSandbox> {
    const { control, steps } = this.#setup;
    // Only a created container is named with its tier: L1 gives "Forking container (L1)", and a
    // missing tier gives "base". Other actions read "Waking up".
    const label = (action: ContainerWork, tier = "base") =>
      action === "created" ? `Forking container (${tier})` : "Waking up";
    steps.begin("sandbox", label("started"));
    const sandbox = await control.unlessCancelled(
      this.#options.sandbox.ensure(workspace, {
        onWork: (action, detail) => steps.announce("sandbox", { label: label(action, detail?.tier) }),
      }),
    );
    if (sandbox.action !== "found") steps.reveal(label(sandbox.action, sandbox.tier));
    steps.finish();
    return sandbox;
  }

  /** Installs the project's tools and starts its services and apps. A run goes on without those that fail. */
  async #apps({ id, hostPath }: RunWorkspace, { container, endpoint }: RunSandbox): Promise<AppsReport | null> {
    const { control, mark, run, steps } = this.#setup;
    const { apps } = this.#options;
    if (!apps) return null;
    const place = { sandboxId: run.threadId, workspace: { id, hostPath }, container, endpoint };
    const step = (onWork: ContainerStep["onWork"]): ContainerStep => ({ ...place, onWork });

    steps.begin("tools", "Installing the project’s tools");
    const tools = await control.unlessCancelled(apps.toolsForRun(step(() => steps.announce("tools"))));
    // A failure closes the step with its reason, and the services still start. Tools that are
    // current leave no note, as nothing was installed.
    if (tools.state === "failed") steps.fail(tools.reason);
    else steps.finish(tools.state === "installed" ? tools.tools.join(", ") : undefined);
    mark("tools");

    steps.begin("services", "Starting services");
    const services = await control.unlessCancelled(apps.servicesForRun(step(() => steps.announce("services"))));
    const started = services?.started.join(", ");
    const failed = services?.failed.map(({ name, reason }) => `service ${name} failed to start: ${reason}`) ?? [];
    // One step can hold both outcomes: with db started and queue failed, the error names queue and
    // the note still lists db. When services is null, the step finishes without a note.
    if (failed.length > 0) steps.fail(failed.join("; "), started);
    else steps.finish(started);
    mark("services");

    steps.begin("apps", "Starting apps");
    const report = await control.unlessCancelled(
      apps.forRun(
        step((work) => steps.announce("apps", { label: work?.setup ? "Running setup + starting apps" : undefined })),
      ),
    );
    const launched = report?.launched ?? [];
    const crashed = launched.filter(({ status }) => status === "error" || status === "exited");
    // A crash fails the step only if it is shown by now. Otherwise the step finishes with the
    // names of all launched apps, crashed ones among them; the report is returned either way.
    if (crashed.length > 0 && steps.isShown) steps.fail(crashed.map(crashNote).join(" "));
    else steps.finish(launched.map(({ name }) => name).join(", "));
    mark("apps");
    return report;
  }

  #showActivity(label: string): void {
    const { threadId, id } = this.#setup.run;
    this.#options.activity.activity(threadId, id, label);
  }
}

function crashNote({ name, exitCode }: AppsReport["launched"][number]): string {
  return typeof exitCode === "number" ? `${name} exited with code ${exitCode}.` : `${name} stopped with an error.`;
}
