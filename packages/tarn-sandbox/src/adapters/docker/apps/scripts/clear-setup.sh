# Has the setups of the named units run again; with 1 as the first argument those of all repositories, too.
[ "$1" = 0 ] || rm -f "$_twk_apps/.repo/setup-ok" "$_twk_apps"/.repo@*/setup-ok
shift
for _twk_name; do rm -f "$_twk_apps/$_twk_name/setup-ok"; done
exit 0
