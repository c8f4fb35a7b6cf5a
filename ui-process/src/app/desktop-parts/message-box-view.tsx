import type { MessageBox } from "#native/desktop-shell/message-box.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { InfoIcon, WarningIcon } from "../../kit/icons/interface-icons.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { DialogFrame } from "./dialog-frame.tsx";

const useStyles = defineStyles()({
  frame: { width: 440, height: "fit-content" },
  content: { display: "flex", flex: 1, gap: 15, overflow: "auto" },
  icon: { flexShrink: 0, width: 28, height: 28, marginTop: 2 },
  info: { color: "var(--text-accent)" },
  warning: { color: "var(--universal-warning)" },
  detail: { marginTop: 10, whiteSpace: "pre-line" },
  buttons: { display: "flex", justifyContent: "flex-end", gap: 10, marginTop: 20 },
});

interface MessageBoxViewProps {
  box: MessageBox;
  onAnswer: (button: number) => void;
}

export function MessageBoxView({ box, onAnswer }: MessageBoxViewProps) {
  const { classes, cx } = useStyles();
  const { type, title, message, detail, buttons, defaultId = 0, cancelId = buttons.length - 1 } = box;
  const Icon = type === "warning" ? WarningIcon : InfoIcon;
  return (
    <DialogFrame label={title} className={classes.frame} onCancel={() => onAnswer(cancelId)}>
      <div className={classes.content}>
        <Icon className={cx(classes.icon, classes[type])} />
        <div>
          <Typography variant="h3">{message}</Typography>
          {detail && (
            <Typography color="secondary" className={classes.detail}>
              {detail}
            </Typography>
          )}
        </div>
      </div>
      <div className={classes.buttons}>
        {buttons.map((label, position) => (
          <Button
            key={label}
            size="medium"
            color={position === defaultId ? "accent" : "regular"}
            data-first-focus={position === defaultId || undefined}
            onClick={() => onAnswer(position)}
          >
            {label}
          </Button>
        ))}
      </div>
    </DialogFrame>
  );
}
