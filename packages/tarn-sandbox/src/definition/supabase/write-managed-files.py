"""Writes a preset's files into the workspace, as JSON on standard input says. Nothing is written through a link."""

import json
import os
import re
import subprocess
import sys

WORKSPACE = "/workspace"
SYSTEM_CERTIFICATES = "/etc/ssl/certs/ca-certificates.crt"
# Tells which variables of which dotenv files are managed, so that they can be taken out again.
BINDINGS = f"{WORKSPACE}/.tarn/supabase-bindings.json"
ENV_FILE = re.compile(r"\.(?:env|dev\.vars)(?:\.[A-Za-z0-9_-]+)?")


def open_folder(path):
    """Opens a folder of the workspace, and makes what is missing of it."""
    parts = os.path.relpath(path, WORKSPACE).split("/")
    if ".." in parts:
        sys.exit("Unsafe managed file destination")
    folder = os.open(WORKSPACE, os.O_RDONLY | os.O_DIRECTORY)
    for part in parts:
        try:
            os.mkdir(part, dir_fd=folder)
        except FileExistsError:
            pass
        try:
            inner = os.open(part, os.O_RDONLY | os.O_DIRECTORY | os.O_NOFOLLOW, dir_fd=folder)
        except OSError:
            sys.exit("Unsafe managed file destination")
        os.close(folder)
        folder = inner
    return folder


def read(path):
    """Gives what a file holds; nothing for one that is missing."""
    folder = open_folder(os.path.dirname(path))
    try:
        file = os.open(os.path.basename(path), os.O_RDONLY | os.O_NOFOLLOW | os.O_NONBLOCK, dir_fd=folder)
    except FileNotFoundError:
        return None
    except OSError:
        sys.exit("Unsafe managed file destination")
    finally:
        os.close(folder)
    with open(file, encoding="utf-8", errors="surrogateescape", newline="") as stream:
        return stream.read()


def write(path, content, mode=0o600):
    """Puts the whole file there at once. One that holds this already stays: programs may be watching it."""
    if read(path) == content:
        return
    name = os.path.basename(path)
    temporary = f"{name}.tarn-tmp"
    folder = open_folder(os.path.dirname(path))
    try:
        flags = os.O_WRONLY | os.O_CREAT | os.O_TRUNC | os.O_NOFOLLOW
        file = os.open(temporary, flags, mode, dir_fd=folder)
    except OSError:
        sys.exit("Unsafe managed temporary file")
    with open(file, "w", encoding="utf-8", errors="surrogateescape", newline="") as stream:
        os.fchmod(file, mode)
        stream.write(content)
    os.replace(temporary, name, src_dir_fd=folder, dst_dir_fd=folder)
    os.close(folder)


def git(folder, *arguments):
    command = ["git", "-c", "safe.directory=*", "-c", "core.fsmonitor=false", "-C", folder, *arguments]
    return subprocess.run(command, capture_output=True, text=True)


def exclude(path):
    """Has git leave out a dotenv file, which holds keys."""
    folder, name = os.path.split(path)
    place = git(folder, "rev-parse", "--path-format=absolute", "--git-path", "info/exclude")
    prefix = git(folder, "rev-parse", "--show-prefix")
    if place.returncode != 0 or prefix.returncode != 0:
        return  # There is no repository.
    file = place.stdout.strip()
    pattern = f"/{prefix.stdout.strip()}{name}"
    os.makedirs(os.path.dirname(file), exist_ok=True)
    with open(file, "a+", encoding="utf-8") as stream:
        stream.seek(0)
        patterns = stream.read()
        if pattern not in patterns.splitlines():
            stream.write(pattern + "\n" if patterns.endswith("\n") or not patterns else f"\n{pattern}\n")


def write_env_file(path, values, earlier, mark):
    """Sets the variables, and takes out those that were set before. `mark` begins what the sandbox generates itself."""
    folder, name = os.path.split(path)
    if not ENV_FILE.fullmatch(name):
        sys.exit("Unsafe managed env file")
    if not values and not os.path.exists(path):
        return
    content = read(path)
    if git(folder, "ls-files", "--error-unmatch", "--", name).returncode == 0:
        if values:
            sys.exit(f"Supabase env_file must be untracked: {path}")
        return
    if values:
        exclude(path)
    lines = (content or "").splitlines(keepends=True)
    if values and lines and mark in lines[0] and all(is_set(*value, lines) for value in values.items()):
        return
    names = "|".join(map(re.escape, {*values, *earlier}))
    managed = re.compile(rf"\s*(?:export\s+)?(?:{names})\s*=")
    lines = [line for line in lines if not managed.match(line)]
    if values and not lines and name == ".env":
        lines = [f"{mark}\n"]  # So that the sandbox goes on with it, and adds what else the app needs.
    if lines and not lines[-1].endswith("\n"):
        lines[-1] += "\n"
    lines += [f"{variable}={json.dumps(value)}\n" for variable, value in values.items()]
    write(path, "".join(lines))


def is_set(variable, value, lines):
    """Whether a generated file has the value: its other variables are quoted in another way."""
    return f"{variable}='{value}'\n" in lines or f"{variable}={json.dumps(value)}\n" in lines


def write_env_files(current, mark):
    earlier = json.loads(read(BINDINGS) or "{}")
    # Noted before, so that each is found again whatever happens on the way.
    noted = {path: sorted({*current.get(path, {}), *earlier.get(path, [])}) for path in {**earlier, **current}}
    if not noted:
        return
    write(BINDINGS, json.dumps(noted))
    for path, names in noted.items():
        write_env_file(path, current.get(path, {}), names, mark)
    if current:
        write(BINDINGS, json.dumps({path: list(values) for path, values in current.items()}))
    else:
        os.remove(BINDINGS)


wanted = json.load(sys.stdin)
for file in wanted.get("files", []):
    write(file["path"], file["content"])
if "envFiles" in wanted:
    write_env_files({file["path"]: file["values"] for file in wanted["envFiles"]}, wanted["generatedMark"])
if "certificate" in wanted:
    # Programs take one file of certificates, and still need those of everybody else.
    with open(SYSTEM_CERTIFICATES, encoding="utf-8") as system:
        write(wanted["certificate"]["path"], system.read() + wanted["certificate"]["content"], 0o644)
