/*
 * Renders the notices that are neither undo nor reconnect snacks: alerts, plain messages, shortcut
 * hints and questions about file associations. NoticeSnack decides on role, icon and buttons, and
 * NoticeText supplies the words for each variant.
 */
import type { ReactNode } from "react";
import { useDispatch } from "react-redux";
import type { ShortcutAction } from "#shared/shortcuts/available-actions.ts";
import type { SnackNotification } from "#shared/state/snacks.ts";
import { KeyCaps, useShortcutKeys } from "../../base/shortcuts/key-caps.tsx";
import { Snack, type SnackColorMode, useRemainingTime } from "../../base/snacks/snack.tsx";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { CircleCheckIcon, InfoIcon, WarningIcon } from "../../kit/icons/interface-icons.tsx";
import { Typography } from "../../kit/text/typography.tsx";

/**
 * Excluding these two lets NoticeText treat whatever is left after its three checks as a file
 * association.
 */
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
  keys: { margin: "0 4px" },
});

/**
 * Warnings and errors share an icon and are told apart by colour.
 */
const icons = { info: InfoIcon, success: CircleCheckIcon, warning: WarningIcon, error: WarningIcon };

/** A notice that no workflow waits for. */
export function NoticeSnack({ snack, colorMode, onRemove }: NoticeSnackProps) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const remaining = useRemainingTime(snack);
  const isAlert = snack.variant === "alert";
  // An alert is always drawn as an error. Other variants may have no type, and then they get no
  // icon.
  const type = isAlert ? "error" : snack.type;
  const NoticeIcon = type && icons[type];
  // Alerts never offer buttons, and the others may come without any.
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
              // One click both carries out the action and takes the notice away.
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
        <ShortcutKeys shortcutType={snack.shortcut} />
        {snack.after}
      </>
    );
  }
  const { type, appPath } = snack.association;
  // Splits at both kinds of slash, so "/usr/bin/vim" gives "vim" and "C:\Tools\edit.exe" gives
  // "edit.exe".
  return `Always open .${type} files with ${appPath.split(/[\\/]/).at(-1)}?`;
}

/** The keys that the user has to press for a shortcut; none where it has no binding. */
function ShortcutKeys({ shortcutType }: { shortcutType: ShortcutAction }) {
  const keys = useShortcutKeys(shortcutType);
  const { classes } = useStyles();
  // The space keeps the words before and after apart where no keys stand between them.
  return keys.length === 0 ? " " : <KeyCaps keys={keys} className={classes.keys} />;
}
