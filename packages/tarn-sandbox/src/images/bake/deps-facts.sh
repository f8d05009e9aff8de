# Tells which repositories the image's build has set up, and what each setup changed. Then it forgets the latter.
shopt -s nullglob
for mark in /opt/tarn/l2/setup-ok/.repo*/setup-ok; do
  folder=${mark%/setup-ok}
  printf 'done\0%s\0' "${folder##*/}"
done
for effects in /opt/tarn/l2/deps-effects/*/; do
  runner=${effects%/}
  runner=${runner##*/}
  for file in before after changed; do
    [ ! -s "$effects$file" ] || { printf '%s\0%s\0' "$file" "$runner" && cat "$effects$file" && printf '\0'; }
  done
done
rm -rf /opt/tarn/l2/deps-effects
