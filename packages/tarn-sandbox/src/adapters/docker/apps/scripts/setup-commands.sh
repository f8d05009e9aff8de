# Runs the commands in this one shell until one fails, so that a folder or a variable of one holds for the next.
set +e
_twk_begun=$(date +%s%3N)
_twk_code=0
for _twk_command in COMMANDS; do
  _twk_start=$(date +%s%3N)
  # A command of several lines stays one mark.
  printf '@@TWK_CMD %s %s\n' "$_twk_start" "$(printf '%s' "$_twk_command" | tr '\n' '\036')"
  eval "$_twk_command"
  _twk_code=$?
  _twk_end=$(date +%s%3N)
  printf '@@TWK_END %s %s %s\n' "$_twk_end" "$_twk_code" $((_twk_end - _twk_start))
  [ "$_twk_code" -eq 0 ] || break
done
_twk_end=$(date +%s%3N)
printf '@@TWK_SETUP_END %s %s %s\n' "$_twk_end" "$_twk_code" $((_twk_end - _twk_begun))
exit "$_twk_code"
