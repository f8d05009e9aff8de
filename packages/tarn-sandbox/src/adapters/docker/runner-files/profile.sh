
# They come last: an app may be called like the program that it runs.
case :$PATH: in
  *:"$tarn_bin":*) ;;
  *) export PATH="$PATH:$tarn_bin" ;;
esac

# Puts the programs that a folder of the workspace brings before all others.
tarn_folder_path() {
  case $PWD/ in
    /workspace/*) ;;
    *) return 0 ;;
  esac
  for tarn_programs in "$PWD/node_modules/.bin" "$PWD/bin"; do
    [ -d "$tarn_programs" ] || continue
    case :$PATH: in
      *:"$tarn_programs":*)
        PATH=:$PATH:
        PATH=${PATH%%":$tarn_programs:"*}:${PATH#*":$tarn_programs:"}
        PATH=${PATH#:}
        PATH=${PATH%:}
        ;;
    esac
    PATH=$tarn_programs:$PATH
  done
  unset tarn_programs
}

# Only some shells have "builtin", and for others "command" starts a program.
if [ -n "${BASH_VERSION:-}${ZSH_VERSION:-}" ]; then
  cd() { builtin cd "$@" && tarn_folder_path; }
else
  cd() { command cd "$@" && tarn_folder_path; }
fi
tarn_folder_path

case $- in
  *i*) printf '%s\n' "$tarn_hint" >&2 ;;
esac
unset tarn_bin tarn_hint
