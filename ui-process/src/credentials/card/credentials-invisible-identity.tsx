/*
 * Renders and edits the separate login fields: user name, password, key and the Keyloom row. An
 * edit makes a changed copy of the identity and hands it up, and the new values return through the
 * props. Which fields are open is kept apart from the values, in useOpenCredentials. Adding a user
 * name or password from the menu therefore only opens an empty field and leaves the record as it
 * is.
 */
import { type ReactNode, useRef } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { Init } from "#shared/records/base-entity.ts";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { IdentityFields } from "#shared/records/identity.ts";
import { toEditableIdentity } from "#shared/records/identity-editable.ts";
import { keyloomDataSelector } from "#shared/state/keyloom.ts";
import { openSettingsWindow } from "#shared/state/navigation.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { IdentityTextField } from "../autocomplete/identity-text-field.tsx";
import { buildCredentialsSuggestions, type CredentialKind, keyFields, keyOf } from "../credential-kinds.ts";
import { CredentialsCardMenu } from "../credentials-card-menu.tsx";
import { KeyloomPresenter } from "../keyloom/keyloom-presenter.tsx";
import type { CredentialsCardProps } from "./card-props.ts";
import { KeyField } from "./key-field.tsx";
import { useOpenCredentials } from "./use-open-credentials.ts";

/**
 * Stands as placeholder for a password in effect, with a fixed length that tells nothing about the
 * real one.
 */
const HIDDEN_PASSWORD = "•".repeat(16);

interface InvisibleIdentityProps extends CredentialsCardProps {
  mode: CredentialsMode | null;
  promoIcon: ReactNode;
}

/** The fields of credentials that belong to one host or group alone. Inherited values are only placeholders. */
export function CredentialsInvisibleIdentity(props: InvisibleIdentityProps) {
  const { root, identity, mode, disabled, onIdentityChange } = props;
  // Missing when the root holds no identity itself. Field values come from here, so an inherited
  // value is never taken for one that was typed.
  const own = identity.current;
  const isSsh = props.path === "ssh";
  const keyInput = useRef<HTMLInputElement>(null);
  const [credentials, setOpen] = useOpenCredentials(identity, mode);
  const dispatch = useDispatch();
  const keyloom = useSelector(keyloomDataSelector);
  const isKeyloomAllowed = useSelector(isUserAuthorizedSelector);
  // The kinds that can still be added. A user name or password field is shown when its kind is not
  // in this list, so outside SSH, where the list is empty, both are shown.
  const suggestions = isSsh
    ? buildCredentialsSuggestions({
        isKeyloomAllowed,
        selectedCredentials: credentials,
        credentialsMode: mode,
        existingIdentityHasAttachedKey: Boolean(own?.id && keyOf(identity)),
      })
    : [];

  const edit = (fields: Init<IdentityFields>) =>
    onIdentityChange({ identity: toEditableIdentity(identity).clone(fields) });
  // An inherited key is not the root's to remove, so without an own key nothing is handed up.
  const removeOwnKey = () => own && keyOf(own) && edit(keyFields(null));
  const setKeyloomMode = (keyloom_mode: string | null, more?: Init<IdentityFields>) => {
    // Mode and key change in one edit. Two edits in a row would both start from the identity of
    // this render, and the second would undo the first. Fields in more are spread last and win.
    edit({ keyloom_mode, ...keyFields(null), ...more });
    setOpen({ key: undefined });
  };
  const hasKeyloomRow = isSsh && credentials.hasKeyloomMode;
  // Undefined until the setup is completed. Keyloom is then not suggested under the user name, and
  // adding it from the menu opens its setup in the settings.
  const keyloomName = keyloom?.isSetupCompleted ? keyloom.username : undefined;

  const add = (kind: CredentialKind) => {
    if (kind === "username") setOpen({ hasUsername: true });
    else if (kind === "password") setOpen({ hasPassword: true });
    else if (kind !== "keyloom") {
      // The own key goes first, since only one kind of key is used and the field now opens for
      // another.
      removeOwnKey();
      setOpen({ key: kind });
      // The input may not exist until the new state is rendered, so the focus waits for the next
      // frame.
      requestAnimationFrame(() => keyInput.current?.focus());
    } else if (keyloomName) setKeyloomMode("default");
    else dispatch(openSettingsWindow("/keyloom/setup"));
  };

  // Removing in the key field depends on the key in effect: if there is one, the own key is
  // dropped from the record, and if there is none, the empty field just closes. Choosing Keyloom
  // from the list also clears the user name, while adding it from the menu leaves the name alone.
  return (
    <>
      {hasKeyloomRow && (
        <KeyloomPresenter
          identity={identity}
          title={keyloom && !credentials.hasUsername ? `@${keyloom.username}` : undefined}
          disabled={disabled}
          onChange={setKeyloomMode}
          onRemove={() => setKeyloomMode(null)}
        />
      )}
      <IdentityTextField
        keyloomName={suggestions.includes("keyloom") && !own?.is_shared ? keyloomName : undefined}
        // What was typed is only a part of the Keyloom name, and would take its place at the login.
        onChooseKeyloom={() => setKeyloomMode("default", { username: null })}
        disabled={disabled}
        username={{
          isShown: !suggestions.includes("username"),
          value: own?.username ?? "",
          placeholder: identity.username || (hasKeyloomRow && keyloom?.username) || "Username",
          endAdornment: props.promoIcon,
        }}
        password={{
          isShown: !suggestions.includes("password"),
          value: own?.password ?? "",
          placeholder: identity.password ? HIDDEN_PASSWORD : "Password",
        }}
        onChange={(name, text) => edit({ [name]: text })}
        onChoose={(chosen) => onIdentityChange({ identity: chosen })}
      />
      {isSsh && credentials.key && (
        <KeyField
          kind={credentials.key}
          root={root}
          value={own && keyOf(own)}
          effectiveKey={keyOf(identity)}
          disabled={disabled}
          inputRef={keyInput}
          onChange={(key) => edit(keyFields(key))}
          onRemove={() => (keyOf(identity) ? removeOwnKey() : setOpen({ key: undefined }))}
        />
      )}
      {!disabled && (
        <CredentialsCardMenu
          credentialsMode={mode}
          entity={root}
          credentials={credentials}
          suggestions={suggestions}
          onAdd={add}
        />
      )}
    </>
  );
}
