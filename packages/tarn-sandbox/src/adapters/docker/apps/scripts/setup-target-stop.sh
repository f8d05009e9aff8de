# Ends every process of the setup that carries the tag. Ends with 1 when one remains.
_twk_tagged() {
  LC_ALL=C grep -lszxF "TARN_SETUP_TARGET=$1" /proc/[0-9]*/environ | tr -dc '0-9\n'
}
for _twk_signal in TERM KILL; do
  kill -s "$_twk_signal" $(_twk_tagged "$1") 2>/dev/null
  _twk_until_none 25 _twk_tagged "$1" && exit 0
done
exit 1
