"""Prints the digest of a folder of the workspace, and all its files where that is not the one that is known already."""

import base64
import hashlib
import io
import os
import stat
import sys
import tarfile

WORKSPACE = "/workspace"
MAX_BYTES = 100 * 1024 * 1024

folder, known = sys.argv[1:]
place = os.path.join(os.path.realpath(WORKSPACE), os.path.relpath(folder, WORKSPACE))
if not os.path.isdir(folder) or os.path.realpath(folder) != place:
    sys.exit("Invalid Supabase function source directory")

archive = io.BytesIO()
digest = hashlib.sha256()
size = 0
with tarfile.open(fileobj=archive, mode="w:gz") as files:
    for parent, folders, names in os.walk(folder):
        folders.sort()
        for name in sorted([*folders, *names]):
            path = os.path.join(parent, name)
            status = os.lstat(path)
            inside = os.path.relpath(path, folder)
            entry = tarfile.TarInfo(inside)
            entry.mode = 0o755
            if stat.S_ISDIR(status.st_mode):
                entry.type = tarfile.DIRTYPE
                files.addfile(entry)
                continue
            if not stat.S_ISREG(status.st_mode):
                sys.exit("Supabase function sources must be regular files and directories")
            size += status.st_size
            if size > MAX_BYTES:
                sys.exit("Supabase function sources exceed 100 MiB")
            with open(path, "rb") as file:
                content = file.read()
            digest.update(f"{os.fsencode(inside)} {len(content)}\n".encode() + content)
            entry.size = len(content)
            files.addfile(entry, io.BytesIO(content))

print(digest.hexdigest())
if digest.hexdigest() != known:
    print(base64.b64encode(archive.getvalue()).decode())
