/*
 * Renders the buttons that start a new key, certificate, identity, biometric key or FIDO2 key. A
 * click just calls the matching command, which opens the slider on a fresh record; the toolbar
 * keeps no state of its own and only logs that its menu was opened.
 */
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { IdentityIcon } from "../../credentials/index.ts";
import { PlusIcon, ToolbarAction, ToolbarButtonWithMenu } from "../../kit/index.ts";
import { biometricBackends, useBiometricKeyBackend } from "../biometric/biometric-backend.ts";
import { CertificateIcon, FingerprintIcon, GenerateIcon, SecurityKeyIcon } from "../keychain-icons.tsx";
import type { KeychainCommands } from "./use-keychain-commands.ts";

/** The buttons that make keys and identities. They wait for the biometric backend, so that none moves later. */
export function KeychainToolbar({ commands }: { commands: KeychainCommands }) {
  const dispatch = useDispatch();
  const backend = useBiometricKeyBackend();
  // A missing backend and the value "no" are different cases. The first means that the answer
  // isn't known yet and hides the whole toolbar; the second is an answer, and leaves out only the
  // biometric button.
  if (!backend) return null;
  return (
    <>
      <ToolbarButtonWithMenu
        onClick={commands.addKey}
        onMenuOpen={() => dispatch(analytics("newKeyChevronPressed", { newKeyLocation: "Keychain" }))}
        menuItems={() => [
          { name: "Generate key", icon: <GenerateIcon />, handler: commands.generateKey },
          { name: "New Identity", icon: <IdentityIcon />, handler: commands.addIdentity },
        ]}
      >
        <PlusIcon /> New key
      </ToolbarButtonWithMenu>
      <ToolbarAction icon={<CertificateIcon />} name="Certificate" onClick={commands.addCertificate} />
      {backend !== "no" && (
        <ToolbarAction
          icon={<FingerprintIcon />}
          name={biometricBackends[backend].name}
          onClick={() => commands.generateBiometricKey(backend)}
        />
      )}
      <ToolbarAction icon={<SecurityKeyIcon />} name="FIDO2" onClick={commands.generateFIDO2Key} />
    </>
  );
}
