# Has every setup run again.
rm -f /run/tarn/apps/*/setup-ok /run/tarn/apps/.repo*/setup-ok
