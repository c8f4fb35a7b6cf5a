import type { ReactNode } from "react";
import { useDispatch, useSelector } from "react-redux";
import { getFormattedShortcutKeys } from "#shared/shortcuts/keys.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { shortcutSelector } from "#shared/state/shortcuts.ts";
import type { SnackNotification } from "#shared/state/snacks.ts";
import { Snack, type SnackColorMode, useRemainingTime } from "../../base/snacks/snack.tsx";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { CircleCheckIcon, InfoIcon, WarningIcon } from "../../kit/icons/interface-icons.tsx";
import { Typography } from "../../kit/text/typography.tsx";

type Notice = Exclude<SnackNotification, { variant: "process" | "reconnect" }>;

interface NoticeSnackProps {
  snack: Notice;
  colorMode: SnackColorMode;
  onRemove: () => void;
}

const useStyles = defineStyles()({
  icon: { width: 16, height: 16 },
  info: { color: "var(--universal-informative)" },
  success: { color: "var(--universal-positive)" },
  warning: { color: "var(--universal-warning)" },
  error: { color: "var(--universal-danger)" },
  keys: { display: "inline-flex", gap: 3, margin: "0 4px", verticalAlign: "middle" },
  key: {
    minWidth: 20,
    padding: "0 5px",
    border: "1px solid",
    borderColor: "color-mix(in srgb, currentcolor 25%, transparent)",
    borderRadius: "var(--corner-radius-extra-small)",
    fontFamily: "inherit",
    fontSize: 12,
    lineHeight: "18px",
    textAlign: "center",
  },
});

const icons = { info: InfoIcon, success: CircleCheckIcon, warning: WarningIcon, error: WarningIcon };

/** A notice that no workflow waits for. */
export function NoticeSnack({ snack, colorMode, onRemove }: NoticeSnackProps) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const remaining = useRemainingTime(snack);
  const isAlert = snack.variant === "alert";
  const type = isAlert ? "error" : snack.type;
  const NoticeIcon = type && icons[type];
  const actions = isAlert ? [] : (snack.actions ?? []);
  return (
    <Snack
      role={isAlert ? "alert" : "status"}
      remaining={remaining}
      colorMode={colorMode}
      onClose={onRemove}
      start={NoticeIcon && <NoticeIcon className={cx(classes.icon, classes[type])} />}
      actions={
        actions.length > 0 &&
        actions.map(({ label, action }) => (
          <Button
            key={label}
            size="small"
            color="regular"
            onClick={() => {
              dispatch(action);
              onRemove();
            }}
          >
            {label}
          </Button>
        ))
      }
    >
      <NoticeText snack={snack} />
    </Snack>
  );
}

function NoticeText({ snack }: { snack: Notice }): ReactNode {
  if (snack.variant === "alert") {
    return (
      <>
        <Typography bold color="inherit">
          {snack.title}
        </Typography>
        {snack.message}
      </>
    );
  }
  if (snack.variant === "message") return snack.message;
  if (snack.variant === "shortcut") {
    return (
      <>
        {snack.before}
        <KeyCaps shortcutType={snack.shortcut} />
        {snack.after}
      </>
    );
  }
  const { type, appPath } = snack.association;
  return `Always open .${type} files with ${appPath.split(/[\\/]/).at(-1)}?`;
}

/** The keys that the user has to press for a shortcut; none where it has no binding. */
function KeyCaps({ shortcutType }: { shortcutType: string }) {
  const { classes } = useStyles();
  const entry = useSelector((state: RootState) => shortcutSelector(state, shortcutType));
  const keys = getFormattedShortcutKeys(entry);
  if (keys.length === 0) return " ";
  return (
    <span className={classes.keys}>
      {keys.map((key) => (
        <kbd key={key} className={classes.key}>
          {key}
        </kbd>
      ))}
    </span>
  );
}
