# Started in place of ~/.bashrc: does what bash would have done by itself, then adds the reports.
# Their secret comes in a file that is read only once, since programs could read it from a variable.
IFS= read -r _vellmar_secret 2>/dev/null <"${VELLMAR_REPORT_SECRET_FILE-}"
rm -f -- "${VELLMAR_REPORT_SECRET_FILE-}"
unset VELLMAR_REPORT_SECRET_FILE
if [ "${VELLMAR_SIMULATE_SHELL_LOGIN-}" = yes ]; then
  unset VELLMAR_SIMULATE_SHELL_LOGIN
  [ -r /etc/profile ] && . /etc/profile
  for _vellmar_profile in ~/.bash_profile ~/.bash_login ~/.profile; do
    if [ -r "$_vellmar_profile" ]; then
      . "$_vellmar_profile"
      break
    fi
  done
  unset _vellmar_profile
elif [ -r ~/.bashrc ]; then
  . ~/.bashrc
fi
. "${BASH_SOURCE%/*}/integration.bash"
