# Lists what is in the workspace, one record after another, each ended by a NUL.
meta=/run/tarn-build/meta

# What no image holds: the names of Git's data, of secrets and of local settings.
kept_out=(
  -path ./.tarn
  -o -iregex '.*/(\.git|\.ssh|\.aws|\.gnupg|\.pypirc|\.netrc|id_(rsa|dsa|ecdsa|ed25519)|\.env(\.[^/]*)?)'
  ! -iregex '.*/\.env\.(example|sample|template)'
)

# All else, to find what a setup made: a folder counts as long as it is there.
list_entries() (
  export LC_ALL=C
  find . -mindepth 1 -regextype posix-extended \( "${kept_out[@]}" \) -prune -o \
    -type d -printf 'd 0 0 0 %P\0' -o -printf '%y %s %T@ %m %P\0' | sort -z
)

# What no image holds and the project's own files, to find out whether a setup changed them.
list_effects() (
  export LC_ALL=C
  {
    xargs -0 -r printf './%s\0' <"$meta/project"
    find . -mindepth 1 -regextype posix-extended \( "${kept_out[@]}" \) -prune -print0 | xargs -0 -r -I{} find {} -print0
  } | xargs -0 -r sh -c 'find "$@" -maxdepth 0 -printf "%y %s %T@ %m %p\0%l\0" 2>/dev/null; true' sh
)
