import type { Env } from "../../../definition/plan/env-layers.ts";
import { shellQuote } from "../../../definition/service-health.ts";
import { sandboxFile } from "../../../sandbox-file.ts";
import type { RunnerFile } from "../../../sandboxes/dependencies.ts";
import { DOMAIN_PROFILE } from "../profile/profile-text.ts";
import { shellVariables } from "../profile/shell-variables.ts";
import { dotenvFile, dotenvLines, modeDotenvFile, testDotenvFile } from "./dotenv-files.ts";
import { containerSecretsFilePath, CONTAINER_RUNNER_LAYOUT as LAYOUT, repoRunnerName } from "./layout.ts";

const RUNNER = sandboxFile("adapters/docker/runner-files/runner.sh");
const DISPATCHER = sandboxFile("adapters/docker/runner-files/tarn-run.sh");
const PROFILE = sandboxFile("adapters/docker/runner-files/profile.sh");

/** An app as its runner knows it. Folders are those of the workspace, "." for the root. */
export type RunnerApp = {
  name: string;
  dir: string;
  repoDir: string;
  /** False for an app that only leads the preview somewhere. */
  dotenv: boolean;
  /** All that it starts with beyond its repository's, the saved secrets and a preset's values included. */
  env: Env;
  secrets: Env;
  /** What a preset sets, which nothing overrides. */
  managed: Env;
};

export type RunnerInput = {
  shared: Env;
  repos: readonly { dir: string; env: Env }[];
  apps: readonly RunnerApp[];
  /** For the person, in every new shell. */
  notices: readonly string[];
};

const sharedEnvFile = `${LAYOUT.env}/_shared.sh`;
// The prefixes keep a repository called "app-web" apart from an app called "web".
const repoEnvFile = (dir: string) => `${LAYOUT.env}/repo-${repoRunnerName(dir)}.sh`;
const appEnvFile = (name: string) => `${LAYOUT.env}/app-${name}.sh`;

/** All that lets a shell in the container run any command as a repository's or an app's own. */
export function runnerFiles({ shared, repos, apps, notices }: RunnerInput): RunnerFile[] {
  return [
    envFile(sharedEnvFile, "project-wide shared env (service connections)", shared),
    ...repos.map(({ dir, env }) => envFile(repoEnvFile(dir), `env for repo ${dir}`, env)),
    ...apps.map(({ name, env }) => envFile(appEnvFile(name), `env for app ${name}`, env)),
    ...repos.map(({ dir }) => runner(repoRunnerName(dir), `repo runner: ${dir}`, dir, [repoEnvFile(dir)])),
    ...apps.map(({ name, dir, repoDir }) =>
      runner(name, `app runner: ${name} (repo ${repoDir})`, dir, [repoEnvFile(repoDir), appEnvFile(name)]),
    ),
    ...dotenvFiles({ shared, repos, apps }),
    dispatcher([...new Set([...apps.map(({ name }) => name), ...repos.map(({ dir }) => repoRunnerName(dir))])]),
    { path: LAYOUT.profile, content: profile({ repos, apps, notices }), exec: false },
  ];
}

function envFile(path: string, header: string, env: Env): RunnerFile {
  const exports = Object.entries(env).map(([name, value]) => `export ${name}=${inOneLine(value)}\n`);
  return { path, content: `#!/usr/bin/env bash\n${comment(header)}${exports.join("")}`, exec: false };
}

/** A value as bash reads it, always in one line: by its lines a variable is found again. */
function inOneLine(value: string): string {
  if (!value.includes("\n")) return shellQuote(value);
  return `$'${value.replace(/[\\']/g, "\\$&").replaceAll("\n", "\\n")}'`;
}

/** Runs a command with these environments in a folder of the workspace, or a login shell. */
function runner(name: string, title: string, dir: string, environments: readonly string[]): RunnerFile {
  const variables = {
    tarn_folder: containerFolder(dir),
    tarn_environment: [DOMAIN_PROFILE, sharedEnvFile, ...environments],
  };
  return command(name, comment(title) + shellVariables(variables) + RUNNER);
}

function dispatcher(names: readonly string[]): RunnerFile {
  return command("tarn-run", shellVariables({ tarn_bin: LAYOUT.bin, tarn_available: names.join(" ") }) + DISPATCHER);
}

function command(name: string, script: string): RunnerFile {
  return { path: `${LAYOUT.bin}/${name}`, content: `#!/usr/bin/env bash\n${script}`, exec: true };
}

function profile({ repos, apps, notices }: Omit<RunnerInput, "shared">): string {
  const hint = [shellHint(repos, apps), ...notices].map((line) => `tarn: ${line}`).join("\n");
  return comment("tarn per-app env") + shellVariables({ tarn_bin: LAYOUT.bin, tarn_hint: hint }) + PROFILE;
}

function shellHint(repos: RunnerInput["repos"], apps: RunnerInput["apps"]): string {
  const example = apps[0] ?? repos[0];
  if (!example) return "no apps/env configured for this project.";
  const appNames = apps.map(({ name }) => name).join(", ") || "(none)";
  const folders = repos.map(({ dir }) => dir).join(", ");
  return `cd into an app dir and run its command directly — e.g. 'cd ${containerFolder(example.dir)} && rails runner …' or 'pnpm test' (bin/ is on PATH, .env auto-loaded). apps: ${appNames} | repos: ${folders}.`;
}

/** A comment of one line, whatever the folder in it is called. */
function comment(text: string): string {
  return `# ${text.replace(/[\r\n]+/g, " ")}\n`;
}

function containerFolder(dir: string): string {
  return dir === "." ? "/workspace" : `/workspace/${dir}`;
}

/** What all of them set alike. The rest, such as their ports, is each one's own, and only its runner gives it. */
function commonEnv([first, ...others]: readonly RunnerApp[]): Env {
  return picked(first?.env ?? {}, (name) => others.every(({ env }) => env[name] === first!.env[name]));
}

/** What the programs of each app folder load by themselves. Apps of one folder share it. */
function dotenvFiles({ shared, repos, apps }: Omit<RunnerInput, "notices">): RunnerFile[] {
  const byFolder = Map.groupBy(
    apps.filter(({ dotenv }) => dotenv),
    ({ dir }) => dir,
  );
  return Array.from(byFolder).flatMap(([dir, inFolder]) => {
    const repo = repos.find((candidate) => candidate.dir === inFolder[0]!.repoDir);
    const secrets = merged(inFolder.map((app) => app.secrets));
    const managed = merged(inFolder.map((app) => app.managed));
    const env = merged([shared, repo?.env ?? {}, commonEnv(inFolder), secrets, managed]);

    const secretNames = Object.keys(secrets)
      .filter((name) => !Object.hasOwn(managed, name))
      .sort();
    const isSecret = new Set(secretNames);
    const open = picked(env, (name) => !isSecret.has(name));
    const file = (name: string, content: string) => ({
      path: `/workspace/${dir}/${name}`,
      content,
      exec: false,
    });
    return [
      file(".env", dotenvFile(env, secretNames)),
      file(".env.development.local", modeDotenvFile("development", open)),
      file(".env.test.local", testDotenvFile(open)),
      {
        path: containerSecretsFilePath(dir),
        content: dotenvLines(picked(secrets, (name) => isSecret.has(name))),
        exec: false,
      },
    ];
  });
}

function merged(layers: readonly Env[]): Env {
  return Object.assign({}, ...layers);
}

function picked(env: Env, wanted: (name: string) => boolean): Env {
  return Object.fromEntries(Object.entries(env).filter(([name]) => wanted(name)));
}
