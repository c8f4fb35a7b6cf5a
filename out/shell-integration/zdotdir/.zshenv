# The first file that zsh reads. It gives zsh the user's own start-up folder back, so that all other files come
# from there, and adds the reports once they have been read.
# The secret of the reports comes in a file that is read only once, since programs could read it from a variable.
IFS= read -r _vellmar_secret 2>/dev/null <"$VELLMAR_REPORT_SECRET_FILE"
rm -f -- "$VELLMAR_REPORT_SECRET_FILE"
unset VELLMAR_REPORT_SECRET_FILE
typeset +x _vellmar_secret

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
  _vellmar_report() { print -n "\e]4545;$_vellmar_secret;$1\a" }

  _vellmar_precmd() {
    local exit_status=$?
    if [[ -n $_vellmar_current_command ]]; then
      _vellmar_report "CommandExited;$exit_status"
    fi
    _vellmar_current_command=
    _vellmar_report "SetCwd;$(_vellmar_encode "$PWD")"
    if [[ $(bindkey -lL main) == *viins* ]]; then _vellmar_report ViKeys; fi
    # Others may set the prompt before each command, too: this has to come after them.
    if [[ $precmd_functions[-1] != _vellmar_precmd ]]; then
      precmd_functions=(${precmd_functions:#_vellmar_precmd} _vellmar_precmd)
    fi
    # The prompt may be exported, so it only refers to the secret, as a word that prompts can show without any option.
    psvar[99]=$_vellmar_secret
    typeset -g +x PSVAR
    if [[ $PS1 != *ShellPromptBegins* ]]; then
      PS1=$'%{\e]4545;%99v;ShellPromptBegins\a%}'$PS1$'%{\e]4545;%99v;ShellPromptEnds\a%}'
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
