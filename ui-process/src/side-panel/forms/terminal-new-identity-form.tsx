import { useRef, useState } from "react";
import { useStore } from "react-redux";
import { Identity } from "#shared/records/identity.ts";
import { applyVaultConfig } from "#shared/records/vault.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { SIDE_PANEL_DEFAULT_WIDTH } from "#shared/state/sidepanel.ts";
import { defaultVaultToSaveSelector } from "#shared/state/vaults.ts";
import { IdentitySubForm, type IdentitySubFormHandle } from "../../keychain/identities/identity-sub-form.tsx";
import { RightSlider } from "../../kit/index.ts";
import { holdsKeyboard } from "../../terminal/keyboard-holder.ts";
import { useLeaving } from "./use-leaving.ts";

/** Adds an identity to the keychain without leaving the terminal, for example at a password prompt. */
export function TerminalNewIdentityForm({ isOpen, onDismiss }: { isOpen: boolean; onDismiss: () => void }) {
  const { getState } = useStore<RootState>();
  const [identity] = useState(
    () => new Identity({ is_visible: true, ...applyVaultConfig(defaultVaultToSaveSelector(getState())) }),
  );
  const form = useRef<IdentitySubFormHandle>(null);
  const close = useLeaving({
    isOpen,
    leave: () => form.current?.leave(),
    save: () => form.current?.save(),
    onLeft: onDismiss,
  });
  return (
    <RightSlider
      {...holdsKeyboard}
      variant="terminal"
      width={SIDE_PANEL_DEFAULT_WIDTH}
      open={isOpen}
      onClose={close}
    >
      <IdentitySubForm ref={form} current={identity} onIdentityCreated={onDismiss} onClose={close} />
    </RightSlider>
  );
}
