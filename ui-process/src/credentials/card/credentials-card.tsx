/*
 * Shows how a host or group logs in, in one of three forms: the multikey view, a picker that names
 * a Keychain identity, or separate fields. The sharing mode decides first, then whether the
 * identity in effect is visible. Changes go up through the callbacks in the props, and the card
 * itself holds only the state of the slider with the identity form. That slider is opened by the
 * picker or by the promo.
 */
import { useId, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { Identity } from "#shared/records/identity.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector, isMultikeyAvailableSelector } from "#shared/state/vaults.ts";
import { replaceMultikeyCredentialsMode } from "#shared/vaults/credentials-placement.ts";
import { FormSlider, PickerField } from "../../forms/index.ts";
import { defineStyles, Typography } from "../../kit/index.ts";
import { CredentialsCardVaultSelector, useVaultByConfig } from "../../vaults/index.ts";
import { IdentityIcon } from "../credential-icons.ts";
import { keychainForms } from "../keychain-forms.ts";
import { SelectIdentityForm } from "../pickers/select-identity-form.tsx";
import { useIdentityActivationPromo } from "../suggestion/use-identity-activation-promo.tsx";
import type { CredentialsCardProps } from "./card-props.ts";
import { CredentialsInvisibleIdentity } from "./credentials-invisible-identity.tsx";

const SELECTOR_MENU_WIDTH = 270;

/**
 * Header and banners share the order -1, so both stand above the fields and keep their order in
 * the markup, header first. An empty banners box is taken out of the layout, or it would add
 * another gap.
 */
const useStyles = defineStyles()({
  card: { display: "flex", flexDirection: "column", gap: 10 },
  banners: { order: -1, display: "flex", flexDirection: "column", gap: 10, "&:empty": { display: "none" } },
  // It stands above the fields, but Tab reaches it last, and leads from the port straight to the user name.
  header: {
    order: -1,
    display: "flex",
    alignItems: "center",
    gap: 6,
    minHeight: 21,
    "& > h4": { flexShrink: 0 },
  },
});

function getCredentialsMode(
  { is_shared, credentials_mode }: CredentialsCardProps["root"],
  hasMultikey: boolean,
) {
  // Null means that the root is not shared, so there is no mode to choose and no vault selector is
  // shown.
  if (!is_shared) return null;
  const mode = credentials_mode ?? "no_credentials_sharing";
  // A root may still carry the multikey mode where multikey is not available, so the mode is
  // mapped before use.
  return hasMultikey ? mode : replaceMultikeyCredentialsMode(mode);
}

/** The rows of a settings section that say with which name and secret it logs in. */
export function CredentialsCard(props: CredentialsCardProps) {
  const { root, path, identity, disabled, onIdentityChange } = props;
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const vault = useVaultByConfig(root);
  const canEditRoot = useSelector((state: RootState) => canEditVaultDataSelector(state, root));
  // The selector stands before the path check because a hook has to run at every render. Outside
  // SSH, multikey counts as not available.
  const isMultikeyAvailable = useSelector(isMultikeyAvailableSelector) && path === "ssh";
  const mode = getCredentialsMode(root, isMultikeyAvailable);
  const isMultikey = mode === "multikey";

  // If forceEditOpen is set, the form opens on that identity and skips the selection list.
  const [picker, setPicker] = useState<{ isOpen: boolean; forceEditOpen?: Identity }>({ isOpen: false });
  // Only isOpen changes. Dropping forceEditOpen as well would switch the form to the selection
  // list while the slider is closing.
  const closePicker = () => setPicker((opened) => ({ ...opened, isOpen: false }));
  // Under multikey the promo is off, since neither the fields nor the picker are on the page.
  const promo = useIdentityActivationPromo({
    root,
    path,
    identity,
    disabled: disabled || isMultikey,
    onCreate: (forceEditOpen) => setPicker({ isOpen: true, forceEditOpen }),
  });

  // The view is looked up at render and may be absent; a multikey card then shows no rows under
  // its header.
  const { MultiKeyView } = keychainForms;
  const headingId = useId();
  // The picker counts as inherited when the identity in effect is visible but the root's own is
  // missing or hidden. Clearing it hands up an empty hidden identity, not null.
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would add a border */}
      <div role="group" aria-labelledby={headingId} className={classes.card}>
        {isMultikey ? (
          MultiKeyView && <MultiKeyView />
        ) : identity.is_visible ? (
          <PickerField
            name="Identity field"
            icon={<IdentityIcon />}
            text={identity.label || identity.username || "Identity"}
            isInherited={!identity.current?.is_visible}
            disabled={disabled}
            endAdornment={props.groupPromoIcon}
            onOpen={() => {
              dispatch(analytics("selectEntityScreenOpened", { entity: "Identity" }));
              // Setting a whole new state also drops a forceEditOpen left by the promo, so the
              // selection list is shown.
              setPicker({ isOpen: true });
            }}
            onClear={() => onIdentityChange({ identity: new Identity({ is_visible: false }) })}
          />
        ) : (
          <CredentialsInvisibleIdentity {...props} mode={mode} promoIcon={promo.icon} />
        )}
        <div id={headingId} className={classes.header}>
          <Typography component="h4" bold color="primary">
            {mode && vault && !isMultikey ? "Credentials from" : "Credentials"}
          </Typography>
          {mode && vault && (
            <CredentialsCardVaultSelector
              vault={vault}
              editableEntity={root}
              mode={mode}
              disabled={disabled || !canEditRoot}
              isMultikeyAvailable={isMultikeyAvailable}
              menuWidth={SELECTOR_MENU_WIDTH}
              onChangeCredentialsMode={props.onChangeCredentialsMode}
            />
          )}
        </div>
        <div className={classes.banners}>
          {promo.banner}
          {props.groupPromoBanner}
        </div>
      </div>
      <FormSlider open={picker.isOpen} onClose={closePicker}>
        <SelectIdentityForm
          identity={identity.local_id}
          forceEditOpen={picker.forceEditOpen}
          showSelectForm={!picker.forceEditOpen}
          onClick={onIdentityChange}
          onClose={closePicker}
        />
      </FormSlider>
    </>
  );
}
