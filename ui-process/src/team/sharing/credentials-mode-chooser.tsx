/*
 * Offers the two ways a team can use credentials as radio options, each with its explanation; the
 * choice itself is held by the caller.
 */
import type { ComponentProps } from "react";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import { CredentialsExplanation } from "../../vaults/change-vault/credentials-explanation.tsx";
import { RadioOptionsList } from "../../vaults/change-vault/radio-options-list.tsx";

interface CredentialsModeChooserProps extends Pick<ComponentProps<typeof CredentialsExplanation>, "variant"> {
  /**
   * Null means that no mode is chosen.
   */
  value: CredentialsMode | null;
  onChange(mode: CredentialsMode): void;
}

/**
 * `as const` keeps the values as literals, which lets them pass as `CredentialsMode`; plain
 * strings would not type-check.
 */
const modes = [
  ["credentials_sharing", "Members share one set of credentials"],
  ["no_credentials_sharing", "Members use their own credentials"],
] as const;

export function CredentialsModeChooser({ variant, ...choice }: CredentialsModeChooserProps) {
  const options = modes.map(([value, label]) => ({
    value,
    label,
    description: <CredentialsExplanation mode={value} variant={variant} />,
  }));
  return <RadioOptionsList<CredentialsMode> {...choice} aria-label="Credentials mode" options={options} />;
}
