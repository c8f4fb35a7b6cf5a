import type { MessageBox } from "#native/desktop-shell/message-box.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { MessageDialog } from "../../kit/dialogs/message-dialogs.tsx";
import { WarningIcon } from "../../kit/icons/interface-icons.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { DialogFrame } from "./dialog-frame.tsx";

const useStyles = defineStyles()({
  content: { display: "flex", gap: 15 },
  warning: { flexShrink: 0, width: 24, height: 24, color: "var(--universal-warning)" },
  texts: { display: "flex", flexDirection: "column", gap: 10, minWidth: 0, whiteSpace: "pre-line" },
});

interface MessageBoxViewProps {
  box: MessageBox;
  onAnswer: (button: number) => void;
}

export function MessageBoxView({ box, onAnswer }: MessageBoxViewProps) {
  const { classes } = useStyles();
  const { type, title, message, detail, buttons, defaultId = 0, cancelId = buttons.length - 1 } = box;
  const cancel = () => onAnswer(cancelId);
  return (
    <DialogFrame label={title} size={{ width: 460 }} onCancel={cancel}>
      <MessageDialog
        title={title}
        onClose={cancel}
        actionButtons={buttons.map((label, position) => ({
          label,
          color: position === defaultId ? "accent" : "regular",
          autoFocus: position === defaultId,
          onClick: () => onAnswer(position),
        }))}
      >
        <div className={classes.content}>
          {type === "warning" && <WarningIcon className={classes.warning} />}
          <div className={classes.texts}>
            {message !== title && <Typography bold>{message}</Typography>}
            {detail && <Typography>{detail}</Typography>}
          </div>
        </div>
      </MessageDialog>
    </DialogFrame>
  );
}
