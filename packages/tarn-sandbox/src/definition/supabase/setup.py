"""Brings the project's Supabase stack to what the project declares, before any of its own setup runs."""

import glob
import hashlib
import json
import os
import subprocess
import sys
import time
import urllib.error
import urllib.parse
import urllib.request

BASE = os.path.dirname(os.path.abspath(__file__))
WORKSPACE = "/workspace"
# Several repositories may set up at the same time.
LOCK = 72391041
# The sandbox may reach everything else through a proxy.
DIRECT = urllib.request.build_opener(urllib.request.ProxyHandler({}))


def request(method, path, body=None, headers=None):
    """Gives the status and the text of an answer; status 0 when there is none."""
    key = stack["service_role_key"]
    headers = {"apikey": key, "Authorization": f"Bearer {key}", **(headers or {})}
    data = None
    if body is not None:
        data = json.dumps(body).encode()
        headers["Content-Type"] = "application/json"
    call = urllib.request.Request(stack["url"] + path, data, headers, method=method)
    try:
        with DIRECT.open(call, timeout=5) as answer:
            return answer.status, answer.read().decode(errors="replace")
    except urllib.error.HTTPError as error:
        return error.code, error.read().decode(errors="replace")
    except OSError as error:
        return 0, str(error)


def wait_for(path, attempts, problem, headers=None):
    for _ in range(attempts):
        if request("GET", path, headers=headers)[0] == 200:
            return
        time.sleep(1)
    sys.exit(problem)


def psql(script):
    """Runs a script and gives the exit code. What it warns of, and where it failed, goes to the log."""
    url = urllib.parse.urlsplit(stack["database_url"])
    connection = {
        "PGHOST": url.hostname,
        "PGPORT": str(url.port),
        "PGUSER": url.username,
        "PGPASSWORD": url.password,
        "PGDATABASE": "postgres",
        "PGCLIENTENCODING": "UTF8",
    }
    command = ["psql", "--no-psqlrc", "--quiet", "--set=ON_ERROR_STOP=1", "--output=/dev/null", "--file=-"]
    text = script.encode("utf-8", "surrogateescape")
    return subprocess.run(command, input=text, env={**os.environ, **connection}).returncode


def literal(text):
    return "'" + text.replace("'", "''") + "'"


def raising(level, message, detail):
    """A statement that raises the message. Its text is a literal too, so that no name can end it."""
    arguments = f" using detail = {literal(detail)}" if level == "exception" else f", {literal(detail)}"
    return f"do {literal(f'begin raise {level} {literal(message)}{arguments}; end')};"


def once(table, name, path, if_changed):
    """Runs a file that the database has not seen, together with the note that it has."""
    with open(path, "rb") as file:
        sha = hashlib.sha256(file.read()).hexdigest()
    quoted = path.replace("\\", "\\\\").replace("'", "''").replace("\n", "\\n")
    recorded = f"select sha256 from tarn_supabase.{table} where name = {literal(name)}"
    return f"""
select exists({recorded}) as is_known, coalesce(({recorded}) <> '{sha}', false) as is_changed \\gset
\\if :is_changed
{if_changed}
\\elif :is_known
\\else
begin;
\\i '{quoted}'
reset role;
insert into tarn_supabase.{table} (name, sha256) values ({literal(name)}, '{sha}');
commit;
reset all;
\\endif
"""


def migrations():
    folder = stack["migrations"]
    if folder is None:
        return ""
    if not os.path.isdir(folder):
        sys.exit(f"Supabase migrations directory is missing: {folder}")
    if os.path.realpath(folder) != os.path.join(os.path.realpath(WORKSPACE), os.path.relpath(folder, WORKSPACE)):
        sys.exit("Supabase migration directories must not be symlinks")
    changed = "Applied Supabase migration changed; add a new migration"
    steps = []
    for name in sorted(name for name in os.listdir(folder) if name.endswith(".sql")):
        path = os.path.join(folder, name)
        if os.path.islink(path):
            sys.exit("Supabase migration symlinks are unsupported")
        steps.append(once("migrations", name, path, raising("exception", changed, name)))
    return "".join(steps)


def seeds():
    steps = []
    for pattern in stack["seeds"]:
        folder, name = os.path.split(pattern)
        paths = sorted(glob.glob(os.path.join(glob.escape(folder), name)))
        if not paths:
            sys.exit(f"Supabase seed file is missing: {os.path.relpath(pattern, WORKSPACE)}")
        for path in paths:
            name = os.path.relpath(path, WORKSPACE)
            message = "Supabase seed % changed after it ran; not re-running it on this database"
            steps.append(once("seeds", name, path, raising("warning", message, name)))
    return "".join(steps)


def exposed_schemas():
    """Makes the REST interface serve the declared schemas, and only those."""
    steps = []
    for schema in schemas[1:]:
        message = "Supabase schema % was created by no migration; it is exposed empty"
        steps.append(f"""
select to_regnamespace({literal(schema)}) is null as is_missing \\gset
\\if :is_missing
create schema "{schema}";
{raising("warning", message, schema)}
\\endif
""")
    names = literal(", ".join(schemas))
    if len(schemas) > 1:
        steps.append(f"""
alter role authenticator set pgrst.db_schemas = {names};
insert into tarn_supabase.settings (name, value) values ('db_schemas', {names})
  on conflict (name) do update set value = excluded.value;
""")
    else:
        steps.append("""
select exists(select from tarn_supabase.settings where name = 'db_schemas') as is_set \\gset
\\if :is_set
alter role authenticator reset pgrst.db_schemas;
delete from tarn_supabase.settings where name = 'db_schemas';
\\endif
""")
    return "".join(steps)


def set_up_database():
    script = f"""
select pg_advisory_lock({LOCK});
set client_min_messages = warning;
create schema if not exists tarn_supabase;
create table if not exists tarn_supabase.migrations (name text primary key, sha256 text not null);
create table if not exists tarn_supabase.seeds (name text primary key, sha256 text not null);
create table if not exists tarn_supabase.settings (name text primary key, value text not null);
reset all;
{migrations()}
{seeds()}
{exposed_schemas()}
notify pgrst, 'reload config';
notify pgrst, 'reload schema';
select pg_advisory_unlock({LOCK});
"""
    if psql(script) != 0:
        sys.exit("Supabase migrations could not be applied")


def set_up_bucket(bucket):
    name = bucket["name"]
    # Without a limit, one that was there before goes.
    settings = {
        "public": bucket["public"],
        "file_size_limit": bucket.get("file_size_limit"),
        "allowed_mime_types": bucket.get("allowed_mime_types"),
    }
    status, text = request("POST", "/storage/v1/bucket", {"id": name, "name": name, **settings})
    if status in (400, 409) and any(words in text.lower() for words in ("already exists", "duplicate")):
        status, text = request("PUT", f"/storage/v1/bucket/{name}", settings)
    if status not in (200, 201):
        sys.exit(f"Supabase bucket creation failed: {name}: {text[:300]}")


if not os.path.exists(f"{BASE}/ca.pem"):
    sys.exit("Supabase services must start before setup")
with open(f"{BASE}/outputs.json", encoding="utf-8") as file:
    stack = json.load(file)
schemas = ["public", *(schema for schema in dict.fromkeys(stack["schemas"]) if schema != "public")]

if stack["realtime"]:
    for _ in range(60):
        if psql("create schema if not exists _realtime;") == 0:
            break
        time.sleep(1)
    else:
        sys.exit("Supabase database is not accepting connections")

ready = ["/auth/v1/health", "/storage/v1/status", "/rest/v1/"]
if stack["functions"]:
    ready.append("/functions/v1/__tarn_health__")
if stack["realtime"]:
    ready.append("/realtime/v1/api/tenants/realtime-dev/health")
for path in ready:
    wait_for(path, 120, f"Supabase readiness failed: {path}")

set_up_database()
for schema in schemas[1:]:
    problem = f"Supabase REST API did not expose schema {schema} after reload"
    wait_for("/rest/v1/", 30, problem, {"Accept-Profile": schema})
for bucket in stack["buckets"]:
    set_up_bucket(bucket)

parts = [f"REST ({', '.join(schemas)})", "Auth", "Storage", *(["Realtime"] if stack["realtime"] else [])]
applied = f"migrations{', seeds' if stack['seeds'] else ''} and buckets applied"
print(f"Supabase ready: {', '.join(parts)}; {applied}; email inbox {stack['mail_url']}")
