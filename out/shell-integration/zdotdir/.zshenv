# The first file that zsh reads. It gives zsh the user's own start-up folder back, so that all other files come
# from there, and adds the reports once they have been read.
_vellmar_zdotdir=$ORIGINAL_ZDOTDIR
unset ORIGINAL_ZDOTDIR
if [[ $_vellmar_zdotdir == $HOME || $_vellmar_zdotdir == "~" ]]; then
  unset ZDOTDIR
else
  export ZDOTDIR=$_vellmar_zdotdir
fi
unset _vellmar_zdotdir
[[ -r ${ZDOTDIR-$HOME}/.zshenv ]] && source "${ZDOTDIR-$HOME}/.zshenv"

if [[ -o interactive ]]; then
  _vellmar_encode() { print -rn -- "$1" | base64 2>/dev/null | tr -d '\r\n' }
  _vellmar_report() { print -n "\e]4545;$1\a" }

  _vellmar_precmd() {
    local exit_status=$?
    if [[ -n $_vellmar_current_command ]]; then
      _vellmar_report "CommandExited;$exit_status"
    fi
    _vellmar_current_command=
    _vellmar_report "SetCwd;$(_vellmar_encode "$PWD")"
    # Others may set the prompt before each command, too: this has to come after them.
    if [[ $precmd_functions[-1] != _vellmar_precmd ]]; then
      precmd_functions=(${precmd_functions:#_vellmar_precmd} _vellmar_precmd)
    fi
    if [[ $PS1 != *ShellPromptBegins* ]]; then
      PS1=$'%{\e]4545;ShellPromptBegins\a%}'$PS1$'%{\e]4545;ShellPromptEnds\a%}'
    fi
  }
  _vellmar_preexec() {
    _vellmar_current_command=$1
    _vellmar_report "CommandStarted;$(_vellmar_encode "$1")"
  }
  typeset -ga precmd_functions preexec_functions
  precmd_functions+=(_vellmar_precmd)
  preexec_functions+=(_vellmar_preexec)
fi
