set -e
export LC_ALL=C

# Replaces a file by what a function prints, so that no login shell reads half of it. Only one at a time may do so.
edit() (
  set -eu
  unset LD_LIBRARY_PATH
  file=$1
  mkdir -p "${file%/*}"
  exec 9>"$file.lock"
  flock 9
  new=$(mktemp "$file.XXXXXX")
  trap 'rm -f "$new"' EXIT
  if [ -e "$file" ]; then cp -p --attributes-only "$file" "$new"; else chmod 644 "$new"; fi
  "$2" >"$new"
  mv -fT "$new" "$file"
)

# With the libraries of the project's tools, programs of the system do not start.
libraries='^export LD_LIBRARY_PATH="?/opt/tarn/l1-tools/lib:\$(LD_LIBRARY_PATH|\{LD_LIBRARY_PATH(:-)?\})"?$'
without_libraries() {
  grep -qE "$libraries" "$file" || exit 0
  grep -vE "$libraries" "$file" || [ $? -eq 1 ]
}
[ ! -e "$nix_profile" ] || edit "$nix_profile" without_libraries

decoded() { printf %s "$text" | base64 -d; }
edit "$domain_profile" decoded
