# Reports to the terminal where the prompt is, what runs, how it ended and in which directory.
# A remote bash gets this typed at its prompt, line by line: so it is one compound command, without tabs, without
# comments behind code, and without anything that history expansion or a strict shell would trip over.
# The terminal believes only reports with the session's secret, which _vellmar_secret holds. Programs that the shell
# starts must not get it: so it is never exported, and the prompt, which many export, only refers to it.

# Some shells also record lines that begin with a blank, so remove ours from the user's history.
_vellmar_forget() {
  if [[ $(builtin history 1) =~ ([0-9]+).*(_vellmar_|\?1049l) ]]; then
    builtin history -d "${BASH_REMATCH[1]}"
  fi
}

# Hosts that log all commands may forbid to change what runs before each prompt. There, nothing is installed.
if [ -z "${_vellmar_integration_installed-}" ] && (unset PROMPT_COMMAND PS1) 2>&-; then
  _vellmar_integration_installed=yes
  # Without a locale, bash takes the bytes of an "ü" for keys, which fetch an old command.
  bind 'set convert-meta off' 'set input-meta on' 'set output-meta on' 2>&-
  export -n _vellmar_secret
  _vellmar_report() { printf '\033]4545;%s;%s\007' "${_vellmar_secret-}" "$1"; }
  _vellmar_report A

  # Joining the words removes the line breaks that base64 adds. A restricted shell may close its errors, not redirect them.
  _vellmar_encode() {
    local IFS=$' \t\r\n'
    printf %s $(printf %s "$1" | base64 2>&-)
  }
  _vellmar_current_cwd() { _vellmar_report "SetCwd;$(_vellmar_encode "$PWD")"; }
  _vellmar_prompt_begins() { printf '\033]4545;${_vellmar_secret-};ShellPromptBegins\007'; }
  _vellmar_prompt_ends() { printf '\033]4545;${_vellmar_secret-};ShellPromptEnds\007'; }
  _vellmar_command_started() { _vellmar_report "CommandStarted;$(_vellmar_encode "$1")"; }
  _vellmar_command_exited() { _vellmar_report "CommandExited;$1"; }
  _vellmar_wrap_prompt() {
    printf %s "\\[$(_vellmar_prompt_begins)\\]$1\\[$(_vellmar_prompt_ends)\\]"
  }

  # The shell quotes the command of a trap so that it can be read back as the third word of the listing.
  _vellmar_get_trap() {
    local -a terms
    eval "terms=( $(trap -p "${1-DEBUG}") )"
    printf %s "${terms[2]-}"
  }

  _vellmar_original_PS1=$PS1
  _vellmar_custom_PS1=
  _vellmar_in_command_execution=1
  _vellmar_current_command=

  _vellmar_update_prompt() {
    if [ "$_vellmar_in_command_execution" = 1 ]; then
      if [ -z "$_vellmar_custom_PS1" ] || [ "$_vellmar_custom_PS1" != "$PS1" ]; then
        _vellmar_original_PS1=$PS1
        _vellmar_custom_PS1=$(_vellmar_wrap_prompt "$_vellmar_original_PS1")
        PS1=$_vellmar_custom_PS1
      fi
      _vellmar_in_command_execution=0
    fi
  }
  # The user's own prompt commands may have added lines of other shells to the history, so look after them.
  _vellmar_precmd() {
    _vellmar_last_entry=$(HISTTIMEFORMAT= builtin history 1)
    if [ -n "$_vellmar_current_command" ]; then
      _vellmar_command_exited "$_vellmar_status"
    fi
    _vellmar_current_cwd
    [[ -o vi ]] && _vellmar_report ViKeys
    # It stays set when Ctrl+C has ended the command of a key.
    unset READLINE_POINT
    _vellmar_current_command=
    _vellmar_update_prompt
  }

  # The history has the line as it was typed, after its number and two blanks.
  # If it has no new entry, the line either repeats the last entry or was kept out of the history. The latter is
  # reported behind a blank, so that the terminal keeps it out too, and never as an entry that others have made.
  _vellmar_preexec() {
    local entry line
    case $BASH_COMMAND in
      _vellmar_prompt*) _vellmar_current_command= ;;
      *'[?1049l'*)
        _vellmar_current_command=$BASH_COMMAND
        _vellmar_forget
        ;;
      *)
        entry=$(HISTTIMEFORMAT= builtin history 1)
        line=${entry#"${entry%%[^ ]*}"}
        line=${line#"${line%%[^0-9]*}"??}
        if [ "$entry" = "$_vellmar_last_entry" ] && [ -n "$line" ]; then
          case $line in
            "$BASH_COMMAND" | "$BASH_COMMAND"[\;\&\|]* | "$BASH_COMMAND "[\;\&\|]*) ;;
            *"$BASH_COMMAND"*) [ "$line" = "${_vellmar_own_line-}" ] || line=" $BASH_COMMAND" ;;
            *) line=" $BASH_COMMAND" ;;
          esac
        fi
        _vellmar_own_line=$line
        _vellmar_current_command=$line
        ;;
    esac
    if [ -n "$_vellmar_current_command" ]; then
      _vellmar_command_started "$_vellmar_current_command"
    fi
  }
  _vellmar_preexec_only() {
    if [ "$_vellmar_in_command_execution" = 0 ]; then
      _vellmar_in_command_execution=1
      _vellmar_preexec
    fi
  }
  # A key can run a command while the line is still being typed, as for the history search of fzf. Only then does bash set
  # READLINE_POINT.
  _vellmar_preexec_all() {
    if [ "$_vellmar_in_command_execution${READLINE_POINT-}" = 0 ]; then
      _vellmar_in_command_execution=1
      # So a shell in POSIX mode lists a signal without a trap.
      eval "${_vellmar_dbg_trap#-}"
      _vellmar_preexec
    fi
  }

  _vellmar_restore_exit_code() { return "$1"; }
  _vellmar_prompt_cmd() {
    _vellmar_status=$?
    _vellmar_precmd
  }
  _vellmar_prompt_cmd_original() {
    _vellmar_status=$?
    local command
    for command in "${_vellmar_original_prompt_command[@]}"; do
      _vellmar_restore_exit_code "$_vellmar_status"
      eval "$command"
    done
    _vellmar_precmd
  }

  # Take over all entries of a list, because one that was left would look like a command of the user.
  _vellmar_original_prompt_command=("${PROMPT_COMMAND[@]-}")
  if [ -n "${bash_preexec_imported-}" ]; then
    precmd_functions+=(_vellmar_prompt_cmd)
    preexec_functions+=(_vellmar_preexec_only)
  else
    unset PROMPT_COMMAND
    case ${_vellmar_original_prompt_command[*]} in
      '' | _vellmar_prompt_cmd*) PROMPT_COMMAND=_vellmar_prompt_cmd ;;
      *) PROMPT_COMMAND=_vellmar_prompt_cmd_original ;;
    esac
    _vellmar_dbg_trap=$(_vellmar_get_trap DEBUG)
    # Passing it on preserves the last argument of the previous command, which the user may refer to.
    case $_vellmar_dbg_trap in
      _vellmar_preexec*) ;;
      *) trap '_vellmar_preexec_all "$_"' DEBUG ;;
    esac
  fi
  _vellmar_report B
fi
_vellmar_forget
