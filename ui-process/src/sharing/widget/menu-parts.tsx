/*
 * Provides the parts that both sharing menus are built from: a styled button, a header with the
 * title, and the button that copies the link. None of them keeps state. The copy button takes its
 * status from the caller, so it can follow the store in one menu and a local timer in the other.
 */
import ButtonBase, { type ButtonBaseProps } from "@mui/material/ButtonBase";
import type { ReactNode } from "react";
import type { StartMultiplayerMenu } from "#shared/state/multiplayer.ts";
import { MULTIPLAYER_TITLE } from "#shared/terminal/multiplayer.ts";
import { CheckIcon } from "../../kit/icons/interface-icons.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { LinkIcon, SharingIcon } from "../sharing-icons.ts";
import { useMenuStyles } from "./widget-styles.ts";

export function MenuButton({ className, ...props }: ButtonBaseProps) {
  const { classes, cx } = useMenuStyles();
  // `className` is taken out of the props and merged, so a caller's class adds to the button's own
  // instead of replacing it.
  return <ButtonBase disableRipple {...props} className={cx(classes.button, className)} />;
}

export function MenuHeader({ children }: { children: ReactNode }) {
  const { classes } = useMenuStyles();
  return (
    <div className={classes.header}>
      <SharingIcon />
      <span className={classes.title}>{MULTIPLAYER_TITLE}</span>
      {children}
    </div>
  );
}

/**
 * An icon and a text for each status. The pair is rendered as an array, which is why the icons
 * carry keys.
 */
const looks = {
  default: [<LinkIcon key="icon" />, "Copy link"],
  loading: [<CircularProgress key="icon" size={13} aria-hidden />, "Copying..."],
  success: [<CheckIcon key="icon" width={13} height={13} />, "Copied"],
};

/** It ignores clicks until it offers to copy again, but is not disabled, which would take the keyboard from it. */
export function CopyLinkButton({
  status,
  onCopyLink,
}: {
  status: StartMultiplayerMenu["status"];
  onCopyLink(): void;
}) {
  const { classes } = useMenuStyles();
  const isReady = status === "default";
  return (
    <MenuButton
      aria-disabled={!isReady}
      className={isReady ? classes.bold : undefined}
      onClick={isReady ? onCopyLink : undefined}
    >
      {looks[status]}
    </MenuButton>
  );
}
