/*
 * Draws a row that shows Keyloom as the login method, with buttons to change the passkey type or
 * remove Keyloom. The pencil opens a menu of types, and a choice goes to the parent through
 * `onChange`, which must pass back an updated identity for the row to show it. The store supplies
 * the default type and tells whether hardware passkeys are enabled. Only the open state of the
 * menu is kept here.
 */
import { useSelector } from "react-redux";
import type { MergedIdentity } from "#shared/records/merged-identity.ts";
import { allPasskeyTypesWithMeta, type PasskeyTypeName } from "#shared/records/passkey-types.ts";
import {
  keyloomDefaultPasskeysTypeSelector,
  keyloomHasSkPasskeysEnabledSelector,
} from "#shared/state/keyloom.ts";
import {
  CloseIcon,
  defineStyles,
  IconButton,
  KeyloomIcon,
  PencilIcon,
  Typography,
  useContextMenu,
} from "../../kit/index.ts";
import { PasskeysTypesMenu } from "./passkeys-types-menu.tsx";

interface KeyloomPresenterProps {
  identity: MergedIdentity;
  title?: string;
  /**
   * Hides both buttons, and with them the way to open the menu. Shared credentials are treated
   * differently: the pencil stays, but the types in its menu are disabled.
   */
  disabled: boolean;
  /**
   * Called only when the chosen type differs from the identity's current one.
   */
  onChange: (type: PasskeyTypeName) => void;
  onRemove: () => void;
}

/**
 * The buttons are shrunk and made transparent instead of being removed with `display: none`, so
 * the Tab key can still reach them, and `:focus-within` then reveals them. The type argument
 * "buttons" is what lets the row's rule refer to that class.
 */
const useStyles = defineStyles<void, "buttons">()((_theme, _parameters, classes) => ({
  row: {
    display: "flex",
    alignItems: "center",
    gap: 11,
    minWidth: 0,
    height: 36,
    margin: 0,
    padding: "0 6px 0 10px",
    border: "1px solid var(--border-basic)",
    borderRadius: "var(--corner-radius-medium)",
    "& > svg": { flexShrink: 0, color: "var(--text-secondary)" },
    [`&:hover .${classes.buttons}, &:focus-within .${classes.buttons}`]: { width: "auto", opacity: 1 },
  },
  title: { textAlign: "right" },
  buttons: { display: "flex", flexShrink: 0, width: 0, opacity: 0, transition: "opacity 0.1s" },
}));

function useAvailableKeyloomPasskeysTypes() {
  const hasSkPasskeys = useSelector(keyloomHasSkPasskeysEnabledSelector);
  // Leaving a type out does not remove it from the menu, which still lists it, but disabled.
  return allPasskeyTypesWithMeta.filter(({ type }) => hasSkPasskeys || type !== "ECDSA-SK");
}

/** Stands in place of a key in credentials that log in with Keyloom. */
export function KeyloomPresenter({ identity, title, disabled, onChange, onRemove }: KeyloomPresenterProps) {
  const { classes } = useStyles();
  // The ref sits on the whole row, so the menu lines up with the row's right edge and not with the
  // pencil.
  const menu = useContextMenu<HTMLFieldSetElement>();
  return (
    <fieldset ref={menu.triggerRef} aria-label="Keyloom" className={classes.row}>
      <KeyloomIcon />
      <Typography color={identity.merged_keyloom_mode ? "secondary" : "main"}>Keyloom</Typography>
      <Typography flex ellipsis color="secondary" className={classes.title}>
        {title}
      </Typography>
      {!disabled && (
        <span className={classes.buttons}>
          <IconButton
            size="small"
            aria-label="Choose passkey type"
            aria-haspopup="menu"
            onClick={menu.openMenu}
          >
            <PencilIcon />
          </IconButton>
          {/* An inherited mode can only be removed from its group. */}
          {!identity.merged_keyloom_mode && (
            <IconButton size="small" aria-label="Remove Keyloom" onClick={onRemove}>
              <CloseIcon />
            </IconButton>
          )}
        </span>
      )}
      <PasskeysTypesMenu
        open={menu.isOpened}
        onClose={menu.closeMenu}
        anchorEl={menu.triggerRef.current}
        anchorOrigin={{ vertical: "bottom", horizontal: "right" }}
        transformOrigin={{ vertical: "top", horizontal: "right" }}
        disabled={identity.hasSharedCredentials}
        availablePasskeysTypes={useAvailableKeyloomPasskeysTypes()}
        defaultKeyloomPasskeyType={useSelector(keyloomDefaultPasskeysTypeSelector)}
        selectedPasskeyType={identity.keyloom_mode}
        setSelectedPasskeyType={(type) => type !== identity.keyloom_mode && onChange(type)}
      />
    </fieldset>
  );
}
