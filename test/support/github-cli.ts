import type { GithubCli } from "../../src/controller/delivery/github-cli.ts";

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
    const option = (name: string) => args[args.indexOf(`--${name}`) + 1]!;
    const said = (stdout: string, stderr = "") => ({ exitCode: stderr ? 1 : 0, stdout, stderr });
    if (!this.isSignedIn) return said("", "To get started with GitHub CLI, please run: gh auth login");
    if (group === "auth") return said("");
    const repo = option("repo");
    const ofRepo = this.pulls.filter((pull) => pull.repo === repo);
    if (verb === "view") return said(JSON.stringify(asTold(ofRepo.find(({ number }) => String(number) === args[0])!)));
    const [owner, headRefName] = option("head").includes(":")
      ? (option("head").split(":") as [string, string])
      : [repo.split("/")[0]!, option("head")];
    const open = ofRepo.filter((pull) => pull.state === "OPEN" && pull.headRefName === headRefName);
    if (verb === "list") return said(JSON.stringify(open.map(asTold)));

    if (!this.hasBranch()) return said("", "pull request create failed: GraphQL: Head ref must be a branch");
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

function asTold({ headRepo, ...pull }: Pull) {
  const [login, name] = headRepo.split("/");
  return { ...pull, headRepositoryOwner: { login }, headRepository: { name }, mergedAt: null, closedAt: null };
}
