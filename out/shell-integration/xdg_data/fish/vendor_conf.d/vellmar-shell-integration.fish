# Found by fish because its folder is in XDG_DATA_DIRS. It removes the folder again, so that programs
# started from the shell do not see it.
set -l folder (string replace -r '/fish/vendor_conf\.d/[^/]*$' '' (status filename))
set -gx XDG_DATA_DIRS (string join ':' (string match -v -- $folder (string split ':' "$XDG_DATA_DIRS")))

if status is-interactive
    # The secret of the reports comes in a file that is read only once, since programs could read it from a variable.
    set -gu _vellmar_secret ''
    if test -r "$VELLMAR_REPORT_SECRET_FILE"
        read -gu _vellmar_secret <$VELLMAR_REPORT_SECRET_FILE
        rm -f -- $VELLMAR_REPORT_SECRET_FILE
    end
    set -e VELLMAR_REPORT_SECRET_FILE

    function _vellmar_report
        printf '\e]4545;%s;%s\a' $_vellmar_secret $argv[1]
    end
    function _vellmar_encode
        printf '%s' $argv[1] | base64 2>/dev/null | string join ''
    end

    function _vellmar_restore_status
        return $argv[1]
    end

    function _vellmar_preexec --on-event fish_preexec
        _vellmar_report "CommandStarted;"(_vellmar_encode "$argv[1]")
    end
    function _vellmar_postexec --on-event fish_postexec
        _vellmar_report "CommandExited;$status"
    end

    # The user's prompt is defined after this file, and perhaps again later.
    function _vellmar_prompt --on-event fish_prompt
        _vellmar_report "SetCwd;"(_vellmar_encode "$PWD")
        if string match -qr 'vi|hybrid' -- "$fish_key_bindings"
            _vellmar_report ViKeys
        end
        if not string match -q '*ShellPromptBegins*' -- (functions fish_prompt)
            functions -e _vellmar_original_prompt
            functions -c fish_prompt _vellmar_original_prompt
            function fish_prompt
                # Many prompts show how the last command has ended.
                set -l last_status $status
                _vellmar_report ShellPromptBegins
                _vellmar_restore_status $last_status
                _vellmar_original_prompt
                _vellmar_report ShellPromptEnds
            end
        end
    end
end
