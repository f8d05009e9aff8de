# Tells a new container of a unit that had ended in the one before. Arguments: its name, whether it was stopped (1), its
# exit codes with commas between them, and when it started.
umask 077
_twk_enter "$_twk_apps/$1" && rm -f pid launch exit stopped phase && : >log && : >log.1 || exit 10
[ "$2" = 0 ] || : >stopped
[ "$3" = - ] || echo "$3" | tr , '\n' >exit
[ "$4" = - ] || echo "$4" >started
echo '=== Tarnwick: this app was not running when its workspace container was replaced; its earlier output is gone ===' >log
