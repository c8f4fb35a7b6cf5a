/*
 * Shows a searchable list of identities with a form sliding over it to create or edit one. The
 * surrounding record determines the vault and which identities are listed. A click in the list and
 * a save in the form both end in `pick`, which passes the identity to the caller and then closes
 * the picker. The form comes from the `keychainForms` registry; while none is registered there,
 * identities can be picked but not created or edited.
 */
import { useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { Identity } from "#shared/records/identity.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { applySharingMode, type CredentialsOwner } from "#shared/vaults/credentials-placement.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import { extractVaultConfig } from "#shared/vaults/vault-record.ts";
import { FormSlider, FormStage, PickerList, SelectEntityForm, useEntitySelector } from "../../forms/index.ts";
import { EmptySearchScreen, ItemMenu, PickerItem, useInsideEntity } from "../../kit/index.ts";
import { getDefaultFilter } from "../../lists/index.ts";
import { IdentityIcon } from "../credential-icons.ts";
import { type IdentityChange, keychainForms } from "../keychain-forms.ts";
import { getFilteredIdentities } from "./credential-filters.ts";

interface SelectIdentityFormProps {
  /** The local id of the identity in use. */
  identity?: number | null;
  /** For a proxy, whose identity lies in the record's own vault and takes no key. */
  ignoreCredentialsMode?: boolean;
  /** An identity to open in the identity form at once. */
  forceEditOpen?: Identity;
  /** Off, there is no list behind that form. */
  showSelectForm?: boolean;
  onClick: (change: IdentityChange) => void;
  onClose: () => void;
}

/** Picks one of the identities that the surrounding record may use, or makes one. */
export function SelectIdentityForm(props: SelectIdentityFormProps) {
  const { ignoreCredentialsMode, forceEditOpen, showSelectForm = true, onClose } = props;
  const { IdentitySubForm } = keychainForms;
  const dispatch = useDispatch();
  const owner = useInsideEntity<CredentialsOwner>();
  // The vault shown in the header is also where a new identity starts. The identity selector below
  // gets the same flag, so the list and the vault follow the same rule.
  const vault = ignoreCredentialsMode ? extractVaultConfig(owner) : applySharingMode(owner);
  const editableVaults = useSelector(editableVaultsSelector);
  const identities = useEntitySelector("identities", { ignoreCredentialsMode });
  const [filters, setFilters] = useState(getDefaultFilter);
  // `forceEditOpen` is read only on the first render; a later change of that prop does not switch
  // the form to another identity.
  const [edited, setEdited] = useState({ isOpen: Boolean(forceEditOpen), identity: forceEditOpen });
  // Closing keeps the identity and only clears `isOpen`, so the form still has content while the
  // slider closes. Without a list behind it, closing the form closes the whole picker.
  const closeEditor = () => (showSelectForm ? setEdited({ ...edited, isOpen: false }) : onClose());

  const reportSettings = (identity?: Identity) => {
    const source = owner.entityName === "group" ? "Group Settings" : "Host Settings";
    // An identity without an id, such as one about to be created, is reported as 0.
    dispatch(analytics("identitySettingsOpened", { source, identityID: identity?.id ?? 0 }));
  };
  // A click in the list gives no `saveToSecondConfig`, so it stays undefined; only the form can
  // ask for the other protocol to be set too. The caller gets a new Identity and not the listed
  // instance.
  const pick = ({ identity, saveToSecondConfig }: IdentityChange) => {
    props.onClick({ identity: new Identity(identity), saveToSecondConfig });
    onClose();
  };
  const addIdentity = () => {
    dispatch(
      analytics("newIdentityButtonPressed", { newIdentityOrigin: "Toolbar On Select Identity Screen" }),
    );
    reportSettings();
    // Starting from a new record each time means that pressing the button again does not bring
    // back the identity edited before.
    setEdited({ isOpen: true, identity: new Identity({ ...vault, is_visible: true }) });
  };

  // Falsy when no form is registered or no identity has been opened yet; the slider is then empty.
  const editor = IdentitySubForm && edited.identity && (
    <IdentitySubForm
      current={edited.identity}
      showBanner={forceEditOpen !== undefined}
      disableKeyAttachment={ignoreCredentialsMode}
      onIdentityCreated={pick}
      onClose={closeEditor}
    />
  );
  // The form then stands alone, outside the stage and slider. All hooks have run by this point, so
  // the early return does not change their order.
  if (!showSelectForm) return editor;

  // Two kinds of empty are kept apart: no identities at all is passed on as `add.isEmpty`, while
  // an empty result here shows the empty search screen.
  const shown = getFilteredIdentities(identities, filters);
  return (
    <FormStage>
      <SelectEntityForm
        title="Select Identity"
        vault={vault}
        filters={filters}
        onFiltersChanged={(change) => setFilters({ ...filters, ...change })}
        add={{
          isEmpty: identities.length === 0,
          icon: <IdentityIcon />,
          title: "Create identity",
          description:
            "Attach your identities to hosts and groups with the same credentials to update them easier.",
          newButtonContent: "New Identity",
          onAdd: IdentitySubForm && addIdentity,
        }}
        onClose={onClose}
      >
        {shown.length === 0 && <EmptySearchScreen />}
        <PickerList label="Identities">
          {shown.map((identity) => (
            <PickerItem
              key={identity.local_id}
              icon="identity"
              title={identity.displayLabel}
              subtitle={identity.authMethod}
              aria-current={identity.local_id === props.identity}
              onClick={() => {
                // Reported before `pick`, because `pick` ends by closing the picker.
                reportSettings(identity);
                pick({ identity });
              }}
            >
              {IdentitySubForm && canUpdate(identity, editableVaults) && (
                <ItemMenu onEdit={() => setEdited({ isOpen: true, identity })} />
              )}
            </PickerItem>
          ))}
        </PickerList>
      </SelectEntityForm>
      <FormSlider open={edited.isOpen} onClose={closeEditor}>
        {editor}
      </FormSlider>
    </FormStage>
  );
}
