/*
 * Renders the Keyloom entry with its subtitle and a separator below, so that the line appears only
 * together with the entry. The store decides on the badge, and the click is left to the parent.
 */
import { useSelector } from "react-redux";
import { keyloomDataSelector } from "#shared/state/keyloom.ts";
import { defineStyles, KeyloomIcon, MenuItem, MenuSeparator, Typography } from "../../kit/index.ts";
import { KeyloomBadge } from "./keyloom-badge.tsx";

const useStyles = defineStyles()({ item: { height: 50 } });

/** The first entry of the menu that adds credentials. */
export function KeyloomMenuItem({ onClick }: { onClick: () => void }) {
  const { classes } = useStyles();
  // Without Keyloom data this is undefined, so the "Set up" badge shows just as it does for an
  // unfinished setup.
  const isSetUp = useSelector(keyloomDataSelector)?.isSetupCompleted;
  return (
    <>
      <MenuItem
        className={classes.item}
        icon={<KeyloomIcon />}
        endAdornment={!isSetUp && <KeyloomBadge>Set up</KeyloomBadge>}
        onClick={onClick}
      >
        Keyloom
        <Typography variant="body2" color="secondary">
          Passkeys for SSH
        </Typography>
      </MenuItem>
      <MenuSeparator />
    </>
  );
}
