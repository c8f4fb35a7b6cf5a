# Lists who could read what is typed into a session. `sh` reads it on the session's host, over the same login.
exec 2>/dev/null

# Each process with its parent, its terminal, a plus sign if it is in the terminal's foreground, and its name.
# Many containers have no `ps`, and that of BusyBox knows no foreground; there, the system's own files tell.
all=$(ps -A -o pid= -o ppid= -o tty= -o stat= -o comm=)
echo "$all" | grep -q '^ *[0-9]* *[0-9]* *[^ ]* *[A-Z][^ ]*+ ' ||
  all=$(cat /proc/[0-9]*/stat | sed '
    s/^\([0-9]*\) (\(.*\)) . \([0-9]*\) \([0-9]*\) [0-9]* \([0-9]*\) \4 .*/\1 \3 \5 + \2/
    s/^\([0-9]*\) (\(.*\)) . \([0-9]*\) [0-9]* [0-9]* \([0-9]*\) .*/\1 \3 \4 - \2/')

# The server's process, which has started the session as well. Where the host runs commands through a wrapper, it is
# further up.
above=$PPID
while [ "$above" -gt 1 ]; do
  echo "vellmar:above $above"
  above=$(echo "$all" | sed -n "s/^ *$above  *\([0-9]*\) .*/\1/p")
done

echo "$all" | while read -r pid parent tty state name; do
  case $tty in 0 | -* | '?'*) continue ;; esac
  case $state in *+*) place=front ;; *) place=back ;; esac
  # What a start-up file leaves running stays in the foreground, but its input is not the terminal.
  input=/proc/$pid/fd/0
  if [ -e "$input" ] && { [ ! -c "$input" ] || [ "$input" -ef /dev/null ]; }; then place=back; fi
  name=${name##*/}
  name=${name#-}
  # While bash waits for a command, its line editor has changed these settings of the terminal. It does so for questions
  # of a script, too; but bash keeps the script's file open under this number, where a shell has its terminal.
  if [ "$place $name" = 'front bash' ]; then
    [ "$tty" -gt 0 ] && tty=pts/$((tty & 255 | tty >> 12 & 1048320))
    case " $(stty -a <"/dev/$tty" | tr '\n' ' ')" in
      *' -isig'* | *' icanon'* | *' icrnl'*) name='busy bash' ;;
    esac
    [ -f "/proc/$pid/fd/255" ] && name='busy bash'
  fi
  echo "vellmar:$place $pid $parent $name"
done
exit 0
