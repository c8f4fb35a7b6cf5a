/*
 * Renders the button that adds a credential field, labelled with the names of the kinds still on
 * offer. A press is reported first; then a lone suggestion is taken at once, while several open a
 * menu. Both ways end in the same function, which reports the choice, closes the menu and hands
 * the kind to the parent. The parent owns the open fields and the suggestions, so nothing changes
 * here until it passes new props.
 */
import { createElement } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import {
  convertToAddCredentialsButtonPressedProperties,
  convertToAddCredentialsOptionSelectedProperties,
} from "#shared/analytics/credentials.ts";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { Identity } from "#shared/records/identity.ts";
import { Button, defineStyles, Menu, MenuItem, PlusIcon, useContextMenu } from "../kit/index.ts";
import { mapCredentialOptionIcon } from "./credential-icons.ts";
import {
  type CredentialKind,
  type CredentialsState,
  getKeyType,
  mapCredentialOptionName,
  mapCredentialOptionToCredentialsValueType,
} from "./credential-kinds.ts";
import { KeyloomMenuItem } from "./keyloom/keyloom-menu-item.tsx";

interface CredentialsCardMenuProps {
  credentialsMode: CredentialsMode | null | undefined;
  /** The edited record, for usage events. */
  entity: Host | Group | Identity;
  credentials: CredentialsState;
  /** From `buildCredentialsSuggestions`. */
  suggestions: CredentialKind[];
  onAdd: (kind: CredentialKind) => void;
}

const topCentre = { vertical: "top", horizontal: "center" } as const;

/**
 * The doubled `&&` raises the specificity, so these rules can outrank single-class styles of the
 * kit's button.
 */
const useStyles = defineStyles()({
  button: { "&&": { justifyContent: "flex-start", paddingLeft: 11, fontWeight: 450 } },
});

const getButtonNameFromCredentialOptions = (kinds: CredentialKind[]): string =>
  kinds.map((kind) => mapCredentialOptionName[kind]).join(", ");

/** The button under the credential fields that opens a further one. */
export function CredentialsCardMenu(props: CredentialsCardMenuProps) {
  const { credentialsMode, entity, credentials, suggestions } = props;
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const menu = useContextMenu();
  // This return must stay below the hooks, since React needs the same hooks to run on each render.
  // It also ensures that the first suggestion exists when the button is pressed.
  if (suggestions.length === 0) return null;

  const choose = (kind: CredentialKind) => {
    // A choice is reported with the field it joins. Adding a password beside an open certificate
    // gives "Password" and "SSH Certificate"; adding a key beside an open password gives "SSH Key"
    // and "Password". A FIDO2 key under credentials sharing does not count as open, so the
    // password is then reported alone.
    const openKey = kind === "password" && getKeyType(credentials, credentialsMode);
    const companion = openKey || (credentials.hasPassword && "password");
    const kinds: CredentialKind[] = companion ? [kind, companion] : [kind];
    const properties = convertToAddCredentialsOptionSelectedProperties({
      credentialsMode,
      entity,
      credentials: kinds.map((each) => mapCredentialOptionToCredentialsValueType[each]),
    });
    dispatch(analytics("addCredentialsOptionSelected", properties));
    menu.closeMenu();
    props.onAdd(kind);
  };
  const press = () => {
    const properties = convertToAddCredentialsButtonPressedProperties({ credentialsMode, entity });
    dispatch(analytics("addCredentialsButtonPressed", properties));
    // With one suggestion both events are still sent, the press and then the choice, and the menu
    // never opens.
    if (suggestions.length === 1) choose(suggestions[0]!);
    else menu.openMenu();
  };
  return (
    <>
      <Button
        ref={menu.triggerRef}
        fullWidth
        size="medium"
        variant="ghost"
        color="regularLight"
        className={classes.button}
        leftIcon={<PlusIcon />}
        aria-haspopup={suggestions.length > 1 ? "menu" : undefined}
        onClick={press}
      >
        {getButtonNameFromCredentialOptions(suggestions)}
      </Button>
      <Menu
        open={menu.isOpened}
        onClose={menu.closeMenu}
        anchorEl={menu.triggerRef.current}
        anchorOrigin={topCentre}
        transformOrigin={topCentre}
        style={menu.isOpened ? { width: menu.triggerRef.current?.offsetWidth } : undefined}
      >
        {suggestions.includes("keyloom") && <KeyloomMenuItem onClick={() => choose("keyloom")} />}
        {suggestions
          .filter((kind) => kind !== "keyloom")
          .map((kind) => (
            <MenuItem
              key={kind}
              icon={createElement(mapCredentialOptionIcon[kind])}
              onClick={() => choose(kind)}
            >
              {mapCredentialOptionName[kind]}
            </MenuItem>
          ))}
      </Menu>
    </>
  );
}
