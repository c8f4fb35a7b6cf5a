/*
 * Turns the slider's current route into the panel it shows: `formType` picks the component, which
 * gets the slider's close callback along with the commands or menus it can use. The generators
 * report a finished key through `showGenerated`, and the key panels pass theirs to `exportToHost`;
 * both commands open the slider again on a further route.
 */
import type { Ref } from "react";
import type { MenuItemRecord } from "../../kit/index.ts";
import { BiometricKeyPanel } from "../biometric/biometric-key-panel.tsx";
import { BiometricKeygenPanel } from "../biometric/biometric-keygen-panel.tsx";
import { KeyExportPanel } from "../export/key-export-panel.tsx";
import { FidoKeygenForm } from "../fido/fido-keygen-form.tsx";
import { KeygenPanel } from "../generation/keygen-panel.tsx";
import { KeychainIdentityForm } from "../identities/keychain-identity-form.tsx";
import { KeyPanel } from "../keys/key-panel.tsx";
import { MultiKeyPanel } from "../multikey/multi-key-panel.tsx";
import { useMultiKey } from "../multikey/use-multi-key.ts";
import type { KeychainEntity, KeychainSliderController } from "./keychain-entities.ts";
import type { LeaveGuard } from "./use-guarded-slider.ts";
import type { KeychainCommands } from "./use-keychain-commands.ts";

interface KeychainPanelsProps {
  slider: KeychainSliderController;
  commands: KeychainCommands;
  menuItems: (entity: KeychainEntity, isUnsaved?: boolean) => MenuItemRecord[];
  guardRef: Ref<LeaveGuard>;
}

/** The panel of the slider's route. */
export function KeychainPanels({ slider, commands, menuItems, guardRef }: KeychainPanelsProps) {
  const { onCloseSlider: onClose, sliderOptions } = slider;
  const { showGenerated: onKeyGenerated, exportToHost } = commands;
  const { multiKey } = useMultiKey();
  switch (slider.formType) {
    case "key":
      return <KeyPanel {...{ onClose, menuItems }} onKeyExport={exportToHost} />;
    case "keygen":
      return <KeygenPanel {...{ onClose, onKeyGenerated }} />;
    case "fidoKeygen":
      // The form can't do without the `wizardID`, so nothing is rendered while the route carries
      // no options.
      return (
        sliderOptions && <FidoKeygenForm {...{ onClose, onKeyGenerated }} wizardID={sliderOptions.wizardID} />
      );
    case "sep":
      return <BiometricKeyPanel {...{ onClose, menuItems }} onExportToHost={exportToHost} />;
    case "sepKeygen":
      return <BiometricKeygenPanel {...{ onClose, onKeyGenerated }} />;
    case "identity":
      return <KeychainIdentityForm {...{ onClose, menuItems }} />;
    case "multikey":
      // The multi key comes from its own hook, not from the route's entity. While there is none
      // the panel stays empty, so the export callback can count on a key.
      return (
        multiKey && <MultiKeyPanel {...{ onClose, multiKey }} onExportToHost={() => exportToHost(multiKey)} />
      );
    case "keyExport":
      // The one panel that is handed `guardRef`: a function set there is asked before the slider
      // is left.
      return <KeyExportPanel {...{ onClose, guardRef }} />;
  }
}
