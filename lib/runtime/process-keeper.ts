import type { ChildProcess } from "node:child_process";
import { spawn } from "node:child_process";
import type { Socket } from "node:net";

/**
 * Hears which process groups run now and which folder is this process's own. Its input ends with this process, however
 * that ends: then it ends the groups and removes the folder.
 */
const KEEPER = `
trap '' HUP INT TERM
while IFS= read -r line; do
  case $line in
    /*) folder=$line ;;
    *) groups=$line ;;
  esac
done
for group in $groups; do kill -TERM "-$group"; done
[ -z "$groups" ] || sleep 1
for group in $groups; do kill -KILL "-$group"; done
[ -z "$folder" ] || rm -rf "$folder"
`;

const groups = new Set<number>();
let folder = "";
let keeper: ChildProcess | null = null;

/** Has the process group end when this process does, even when it is killed. Call the answer once the group has ended. */
export function endWithThisProcess(group: number): () => void {
  groups.add(group);
  tellGroups();
  return () => {
    groups.delete(group);
    tellGroups();
  };
}

/** Has the folder removed when this process ends, in place of the one named before. */
export function removeWithThisProcess(path: string): void {
  folder = path;
  tell(folder);
}

function tellGroups(): void {
  tell([...groups].join(" "));
}

function tell(line: string): void {
  if (keeper) keeper.stdin!.write(`${line}\n`);
  else {
    keeper = startKeeper();
    keeper.stdin!.write(`${folder}\n${[...groups].join(" ")}\n`);
  }
}

function startKeeper(): ChildProcess {
  const child = spawn("/bin/sh", ["-c", KEEPER], {
    env: { PATH: "/usr/bin:/bin" },
    stdio: ["pipe", "ignore", "ignore"],
    // Out of reach of what is sent to this process's group.
    detached: true,
  });
  const forget = () => {
    if (keeper === child) keeper = null;
  };
  child.on("error", forget).on("exit", forget);
  child.stdin.on("error", forget);
  child.unref();
  (child.stdin as Socket).unref();
  return child;
}
