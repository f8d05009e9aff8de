# Copies what the image's setup made into the workspace, where a file that is there stays.
outputs=/opt/tarn/l2/workspace
[ -d "$outputs" ] || exit 0
# A pipe ends as its last command does, so the first one leaves a word when all went well.
whole=$(mktemp) || exit 1
{ tar -C "$outputs" -cf - . && echo yes >"$whole"; } | tar -C /workspace --skip-old-files -xpf - && [ -s "$whole" ]
ended=$?
rm -f "$whole"
exit "$ended"
