# For shells without a hook for the start of a command: they only report the directory and where the prompt is.
if [ -z "${_vellmar_integration_installed-}" ]; then
  _vellmar_integration_installed=yes
  # The secret of the reports comes in a file that is read only once, and must not be exported: other programs could
  # read it. So the prompt, which many export, only refers to it.
  _vellmar_options=$-
  set +a
  IFS= read -r _vellmar_secret 2>/dev/null <"${VELLMAR_REPORT_SECRET_FILE-}"
  case $_vellmar_options in *a*) set -a ;; esac
  rm -f -- "${VELLMAR_REPORT_SECRET_FILE-}"
  unset VELLMAR_REPORT_SECRET_FILE
  _vellmar_cwd() { printf '%s' "$PWD" | base64 2>/dev/null | tr -d '\r\n'; }
  PS1="$(
    printf '\033]4545;${_vellmar_secret-};SetCwd;$(_vellmar_cwd 2>/dev/null)\007'
    printf '\033]4545;${_vellmar_secret-};ShellPromptBegins\007'
  )${PS1-}$(printf '\033]4545;${_vellmar_secret-};ShellPromptEnds\007')"
fi
