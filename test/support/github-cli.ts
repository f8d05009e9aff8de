/*
 * Answers the GitHub commands of the code under test from a list of pull requests in memory. A
 * test either passes the cli function directly or puts a small gh program on the search path,
 * which forwards its arguments over local HTTP to that same function. Both ways share the list,
 * the recorded commands and the switches for sign-in and missing branches.
 */
import { once } from "node:events";
import { writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { onTestFinished } from "vitest";
import type { GithubCli } from "../../src/controller/delivery/github-cli.ts";
import { temporaryFolder } from "./temporary-folder.ts";

type Pull = { repo: string; state: string; headRepo: string; headRefName: string } & Record<string, unknown>;

/** Stands in for GitHub behind its command-line tool: it remembers pull requests, and the commands that it got. */
export class FakeGithub {
  readonly pulls: Pull[] = [];
  readonly commands: string[] = [];
  isSignedIn = true;
  /** Whether the branch of a new pull request is there. */
  hasBranch = () => true;

  readonly cli: GithubCli = async ([group, verb, ...args]) => {
    this.commands.push(`${group} ${verb}`);
    // Gives the argument after the option's name: "--repo", "ada/shop" yields "ada/shop".
    const option = (name: string) => args[args.indexOf(`--${name}`) + 1]!;
    // Any error text makes the command fail with exit code 1.
    const said = (stdout: string, stderr = "") => ({ exitCode: stderr ? 1 : 0, stdout, stderr });
    if (!this.isSignedIn) return said("", "To get started with GitHub CLI, please run: gh auth login");
    if (group === "auth") return said("made-up");
    const repo = option("repo");
    const ofRepo = this.pulls.filter((pull) => pull.repo === repo);
    if (verb === "view") return said(JSON.stringify(asTold(ofRepo.find(({ number }) => String(number) === args[0])!)));
    // A head of "ada:hats" means branch hats in ada's fork. A plain "hats" for the repository
    // "shop/web" takes the owner shop.
    const [owner, headRefName] = option("head").includes(":")
      ? (option("head").split(":") as [string, string])
      : [repo.split("/")[0]!, option("head")];
    const open = ofRepo.filter((pull) => pull.state === "OPEN" && pull.headRefName === headRefName);
    if (verb === "list") return said(JSON.stringify(open.map(asTold)));

    // Whatever is neither view nor list gets here and is taken as creating a pull request.
    if (!this.hasBranch()) return said("", "pull request create failed: GraphQL: Head ref must be a branch");
    // Numbers run on across repositories: the second pull request gets 2 even if it is the first
    // of its own repository.
    const number = this.pulls.length + 1;
    const url = `https://github.com/${repo}/pull/${number}`;
    this.pulls.push({
      repo,
      number,
      url,
      state: "OPEN",
      headRepo: `${owner}/${repo.split("/")[1]}`,
      headRefName,
      baseRefName: option("base"),
      title: option("title"),
      body: option("body"),
      isDraft: args.includes("--draft"),
    });
    return said(`${url}\n`);
  };
}

/** Puts a program `gh` into a folder of its own that asks this stand-in, and gives the folder for the search path. */
export async function githubProgram(github: FakeGithub): Promise<string> {
  const server = createServer(async (request, response) => {
    response.end(JSON.stringify(await github.cli((await json(request)) as string[])));
  });
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const folder = await temporaryFolder();
  const program = `#!/usr/bin/env node
fetch("http://127.0.0.1:${port}", { method: "POST", body: JSON.stringify(process.argv.slice(2)) })
  .then((answer) => answer.json())
  .then(({ exitCode, stdout, stderr }) => {
    process.exitCode = exitCode;
    process.stdout.write(stdout);
    process.stderr.write(stderr);
  });
`;
  // The mode makes the file executable, as it is started by its name through the search path.
  await writeFile(join(folder, "gh"), program, { mode: 0o755 });
  return folder;
}

/**
 * Splits "ada/web" into the owner ada and the name web, and passes the other fields on unchanged.
 */
function asTold({ headRepo, ...pull }: Pull) {
  const [login, name] = headRepo.split("/");
  return { ...pull, headRepositoryOwner: { login }, headRepository: { name }, mergedAt: null, closedAt: null };
}
