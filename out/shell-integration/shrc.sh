# For shells without a hook for the start of a command: they only report the directory and where the prompt is.
if [ -z "${_vellmar_integration_installed-}" ]; then
  _vellmar_integration_installed=yes
  _vellmar_prompt() {
    printf '\033]4545;SetCwd;%s\007' "$(printf '%s' "$PWD" | base64 2>/dev/null | tr -d '\r\n')"
    printf '\033]4545;ShellPromptBegins\007'
  }
  PS1='$(_vellmar_prompt)'"${PS1-}$(printf '\033]4545;ShellPromptEnds\007')"
fi
