import { type ReactNode, useRef } from "react";
import type { Init } from "#shared/records/base-entity.ts";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { IdentityFields } from "#shared/records/identity.ts";
import { toEditableIdentity } from "#shared/records/identity-editable.ts";
import { IdentityTextField } from "../autocomplete/identity-text-field.tsx";
import { buildCredentialsSuggestions, type CredentialKind, keyFields, keyOf } from "../credential-kinds.ts";
import { CredentialsCardMenu } from "../credentials-card-menu.tsx";
import type { CredentialsCardProps } from "./card-props.ts";
import { KeyField } from "./key-field.tsx";
import { useOpenCredentials } from "./use-open-credentials.ts";

const HIDDEN_PASSWORD = "•".repeat(16);

interface InvisibleIdentityProps extends CredentialsCardProps {
  mode: CredentialsMode | null;
  promoIcon: ReactNode;
}

/** The fields of credentials that belong to one host or group alone. Inherited values are only placeholders. */
export function CredentialsInvisibleIdentity(props: InvisibleIdentityProps) {
  const { root, identity, mode, disabled, onIdentityChange } = props;
  const own = identity.current;
  const isSsh = props.path === "ssh";
  const keyInput = useRef<HTMLInputElement>(null);
  const [credentials, setOpen] = useOpenCredentials(identity, mode);
  const suggestions = isSsh
    ? buildCredentialsSuggestions({
        isKeyloomAllowed: false,
        selectedCredentials: credentials,
        credentialsMode: mode,
        existingIdentityHasAttachedKey: Boolean(own?.id && keyOf(identity)),
      })
    : [];

  const edit = (fields: Init<IdentityFields>) =>
    onIdentityChange({ identity: toEditableIdentity(identity).clone(fields) });
  const removeOwnKey = () => own && keyOf(own) && edit(keyFields(null));
  const add = (kind: CredentialKind) => {
    if (kind === "username") setOpen({ hasUsername: true });
    else if (kind === "password") setOpen({ hasPassword: true });
    else if (kind !== "keyloom") {
      removeOwnKey();
      setOpen({ key: kind });
      requestAnimationFrame(() => keyInput.current?.focus());
    }
  };

  return (
    <>
      <IdentityTextField
        disabled={disabled}
        username={{
          isShown: !suggestions.includes("username"),
          value: own?.username ?? "",
          placeholder: identity.username || "Username",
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
