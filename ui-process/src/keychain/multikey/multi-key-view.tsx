/*
 * Draws the MultiKey as a list with a single row, or nothing if the team has none. A click on the
 * row opens the form, and a caller that passes `onClose` also gets a button at the row's end.
 */
import { useDispatch } from "react-redux";
import { openKeychainAndEditMultikeyForm } from "#shared/state/navigation.ts";
import { MultiKeyErrorMark } from "../../credentials/index.ts";
import { CloseIcon, defineStyles, IconButton, Item, List } from "../../kit/index.ts";
import { useMultiKey } from "./use-multi-key.ts";

const useStyles = defineStyles()({ row: { cursor: "pointer" } });

/** The MultiKey in the place of a host's credentials. It leads to its form in the Keychain. */
export function MultiKeyView({ className, onClose }: { className?: string; onClose?: () => void }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const { multiKey, presenter } = useMultiKey();
  // Stays below the hooks, because React needs them called in the same order on every render.
  if (!multiKey) return null;
  const open = () => dispatch(openKeychainAndEditMultikeyForm());
  // The button lies inside the clickable row, so without stopping the event a click on it would
  // open the form as well. The removal itself is left to the caller.
  const remove = (event: React.MouseEvent) => {
    event.stopPropagation();
    onClose?.();
  };
  const end = (
    <>
      <MultiKeyErrorMark />
      {onClose && (
        <IconButton size="small" aria-label="Remove" onClick={remove}>
          <CloseIcon />
        </IconButton>
      )}
    </>
  );
  return (
    <List className={className}>
      <Item
        disablePaddings
        icon={presenter.icon(multiKey)}
        title={presenter.label(multiKey)}
        subtitle={presenter.description(multiKey)}
        className={classes.row}
        onClick={open}
      >
        {end}
      </Item>
    </List>
  );
}
