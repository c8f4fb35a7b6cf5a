/*
 * Gathers the actions of the keychain screen in one memoized object. Commands that make something
 * build a fresh record and open the slider on its form, those for an existing record choose the
 * route by its kind, and removal asks first and then sends its request. The store is read when a
 * command runs and isn't subscribed to, so a change of vaults or keys doesn't make a new object.
 */
import { useMemo } from "react";
import { useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { deleteSshKeysAndIdentities } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { HardwareKey } from "#shared/records/hardware-key.ts";
import { Identity } from "#shared/records/identity.ts";
import type { MultiKey } from "#shared/records/multi-key.ts";
import { PreviewKey } from "#shared/records/preview-key.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { applyVaultConfig } from "#shared/records/vault.ts";
import { attemptAsync } from "#shared/result.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { defaultVaultToSaveSelector, editableVaultsSelector } from "#shared/state/vaults.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import { failureNotice } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { showVaultOf } from "../../vaults/index.ts";
import { type BiometricStorage, biometricBackends } from "../biometric/biometric-backend.ts";
import { type KeychainEntity, type KeychainSliderController, splitByKind } from "./keychain-entities.ts";
import { confirmKeychainRemoval } from "./removal-dialog.tsx";

export type KeychainCommands = ReturnType<typeof useKeychainCommands>;

/**
 * Maps an `entityName` to the `formType` of the panel for that kind: a hardware key opens "sep",
 * for example.
 */
const formTypeOf = { sshKey: "key", identity: "identity", hardwareKey: "sep", multikey: "multikey" };

/** What the toolbar, the grid, the menus and the panels of the screen can set off. */
export function useKeychainCommands({ onOpenSlider, onCloseSlider }: KeychainSliderController) {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  return useMemo(() => {
    const { dispatch, getState } = store;
    // Each opening gets an ID of its own unless the caller brings one.
    const open = (formType: string, entity: KeychainEntity, wizardID: string = crypto.randomUUID()) =>
      void onOpenSlider({ formType, entity, options: { wizardID } });
    // A function, so that the default vault is looked up when a record is made and not when the
    // hook last rendered.
    const vault = () => applyVaultConfig(defaultVaultToSaveSelector(getState()));
    const reportOption = (newKeyOption: string, wizardID?: string) =>
      dispatch(analytics("newKeyOptionSelected", { newKeyOption, newKeyLocation: "Keychain", wizardID }));
    const show = (entity: KeychainEntity) => open(formTypeOf[entity.entityName], entity);

    return {
      addKey() {
        dispatch(analytics("newKeyButtonPressed", { newKeyLocation: "Keychain" }));
        open("key", new SshKey(vault()));
      },
      // Opens the same form as `addKey`, without the analytics event of that button.
      addCertificate: () => open("key", new SshKey(vault())),
      addIdentity() {
        dispatch(analytics("newIdentityButtonPressed", { newIdentityOrigin: "Keychain" }));
        open("identity", new Identity({ ...vault(), is_visible: true }));
      },
      generateKey() {
        reportOption("Generate");
        open("keygen", new PreviewKey(vault()));
      },
      generateFIDO2Key() {
        // Made here and not left to `open`, because the analytics event and the form have to carry
        // the same ID.
        const wizardID = crypto.randomUUID();
        reportOption("FIDO2 Generate", wizardID);
        open("fidoKeygen", new PreviewKey({ ...vault(), typeName: "ECDSA-SK" }), wizardID);
      },
      generateBiometricKey(storage: BiometricStorage) {
        // Unlike the other new records, this one is made without the config of the default vault.
        const key = new HardwareKey({ storage, label: biometricBackends[storage].defaultLabel });
        reportOption(key.nameInAnalytic);
        open("sepKeygen", key);
      },
      /** Shows a stored record in its panel. */
      show,
      // The generator panels call this when they are done; the key's own panel then takes their
      // place in the slider.
      showGenerated(key: SshKey | HardwareKey) {
        showVaultOf(store, key);
        show(key);
      },
      /** The same for a card of the grid. */
      edit(entity: KeychainEntity) {
        // A null `local_id` marks a record that isn't stored yet, so there is nothing to edit.
        if (entity.local_id === null) return;
        const isMultiKey = entity.entityName === "multikey";
        // A record that the user may not update closes the slider instead of opening in it. The
        // multi key skips this check.
        if (!isMultiKey && !canUpdate(entity, editableVaultsSelector(getState())))
          return void onCloseSlider();
        const name = isMultiKey ? "MultiKey" : entity.nameInAnalytic;
        dispatch(analytics("editEntityScreenOpened", { entity: name, origin: "Entity Cell" }));
        show(entity);
      },
      exportToHost: (key: SshKey | HardwareKey | MultiKey) => open("keyExport", key),
      async remove(entities: readonly KeychainEntity[]): Promise<void> {
        const chosen = splitByKind(entities);
        // A cancelled dialog rejects; `attemptAsync` turns that into a result that isn't ok, and
        // the command ends without a notice.
        if (!(await attemptAsync(() => confirmKeychainRemoval(chosen))).ok) return;
        // The failure ends here as a notice, so callers may drop the promise.
        await dispatchRequest(runner, deleteSshKeysAndIdentities, chosen).catch(() =>
          dispatch(failureNotice("Nothing was removed", "Please try again.")),
        );
      },
    };
  }, [store, runner, onOpenSlider, onCloseSlider]);
}
