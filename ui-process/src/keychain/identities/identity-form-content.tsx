/*
 * Draws the fields of an identity and decides which of them are open. Values live in the form
 * passed in, while local state remembers the password and key fields that were opened, so that
 * emptying one does not close it. From both together it works out which credentials the card menu
 * still offers. Attaching, replacing and removing a key go through one function, which updates the
 * form first and then tells the owner.
 */
import { useRef, useState } from "react";
import { useSelector } from "react-redux";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { Identity } from "#shared/records/identity.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import {
  type AnyKey,
  buildCredentialsSuggestions,
  type CredentialKind,
  CredentialsCardMenu,
  getKeyType,
  KeyField,
  type KeyKind,
  keyFields,
  keyFromIdentity,
  keyOf,
  mapCredentialOptionIcon,
} from "../../credentials/index.ts";
import { type EntityForm, FormIconRow, useFocusAfterSlide } from "../../forms/index.ts";
import { FormCard, FormInputField } from "../../kit/index.ts";

interface IdentityFormContentProps {
  form: EntityForm<Identity>;
  /** The host or group from whose form this one was opened; none in the Keychain's own panel. */
  opener?: Host | Group;
  /**
   * Leaves the password as the one kind the menu can offer; a key that is already attached is
   * still shown.
   */
  disableKeyAttachment?: boolean;
  /** Called after a key has been attached or removed. */
  onKeyChanged?: () => void;
}

const UserIcon = mapCredentialOptionIcon.username;
const PasswordIcon = mapCredentialOptionIcon.password;

/** Gives the rule by which an identity can be saved. */
export function useIsIdentityValid(): (identity: Identity) => boolean {
  const editableVaults = useSelector(editableVaultsSelector);
  // Both conditions are needed: a user name, and a vault in which the user may change the
  // identity.
  return (identity) => Boolean(identity.username) && canUpdate(identity, editableVaults);
}

/** The fields of an identity, for both of its forms. */
export function IdentityFormContent({
  form,
  opener,
  disableKeyAttachment,
  onKeyChanged,
}: IdentityFormContentProps) {
  const identity = form.editableEntity;
  const key = keyOf(identity);
  const keyField = useRef<HTMLInputElement>(null);
  // A field stays open when it is emptied.
  const [opened, setOpened] = useState<{ hasPassword: boolean; key?: KeyKind }>({ hasPassword: false });
  // Runs during rendering, and the flag it sets keeps it from repeating. The password field starts
  // open unless the identity has a key and no password; in that case the password is offered in
  // the menu.
  if (!opened.hasPassword && (!key || identity.password)) setOpened({ ...opened, hasPassword: true });

  const credentialsMode = identity.is_shared ? "credentials_sharing" : "no_credentials_sharing";
  // The kind of the attached key wins over the one opened by hand, which counts while the field is
  // still empty.
  const credentials = {
    ...opened,
    hasUsername: false,
    hasKeyloomMode: false,
    key: keyFromIdentity(identity) ?? opened.key,
  };
  // Without an attached key the kind is left to getKeyType, which also gets the sharing mode.
  const keyKind = key ? credentials.key : getKeyType(credentials, credentialsMode);
  // What marks the identity as an existing one differs: its id when the form was opened from a
  // host or group, its local_id in the Keychain's own panel.
  const offered = buildCredentialsSuggestions({
    isKeyloomAllowed: false,
    selectedCredentials: credentials,
    credentialsMode,
    existingIdentityHasAttachedKey: key !== null && (opener ? identity.id : identity.local_id) !== null,
  }).filter((kind) => kind === "password" || !disableKeyAttachment);

  const setKey = async (next: AnyKey | null) => {
    // Clearing an empty field changes nothing, so it must not count as a key change and cause a
    // save.
    if (!next && !key) return;
    // Awaited because onKeyChanged may save the form at once, and the save has to see the new key.
    await form.updateForm(keyFields(next));
    onKeyChanged?.();
  };
  const openField = (kind: CredentialKind) => {
    if (kind === "password") return setOpened({ ...opened, hasPassword: true });
    // Opening another kind of key drops the one attached so far; the password branch above leaves
    // the key alone.
    void setKey(null);
    setOpened({ ...opened, key: kind as KeyKind });
    // The key field may not exist until the new state has been rendered, so the focus waits for
    // the next frame.
    requestAnimationFrame(() => keyField.current?.focus());
  };
  const removeKey = () => {
    // Removal takes two steps. With a key attached, the field stays open and empty under the same
    // kind; used again on the empty field, it forgets the kind and lets the field close.
    setOpened({ ...opened, key: key ? keyKind : undefined });
    void setKey(null);
  };

  const username = form.field("username", { required: true });
  const label = form.field("label");
  // The user name may have come from a host: what is typed next would become a part of its login.
  useFocusAfterSlide((identity.username ? label : username).inputRef, identity.local_id === null);
  return (
    <FormCard>
      <FormIconRow icon="identity">
        <FormInputField {...label} placeholder="Label" />
      </FormIconRow>
      <FormInputField {...username} placeholder="Username*" InputProps={{ startAdornment: <UserIcon /> }} />
      {!offered.includes("password") && (
        <FormInputField
          {...form.field("password")}
          type="password"
          placeholder="Password"
          InputProps={{ startAdornment: <PasswordIcon /> }}
        />
      )}
      {keyKind && (
        <KeyField
          kind={keyKind}
          root={identity}
          value={key}
          effectiveKey={key}
          disabled={form.isDisabled}
          inputRef={keyField}
          screenLocation={opener ? `Edit ${opener.nameInAnalytic}` : "Keychain"}
          clearsOnTabSwitch={!opener}
          onChange={setKey}
          onRemove={removeKey}
        />
      )}
      {!form.isDisabled && (
        <CredentialsCardMenu
          entity={identity}
          credentials={credentials}
          credentialsMode={credentialsMode}
          suggestions={offered}
          onAdd={openField}
        />
      )}
    </FormCard>
  );
}
