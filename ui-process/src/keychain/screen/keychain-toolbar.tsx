import type { ReactNode } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { IdentityIcon } from "../../credentials/index.ts";
import { Button, PlusIcon, ToolbarButtonWithMenu } from "../../kit/index.ts";
import { biometricBackends, useBiometricKeyBackend } from "../biometric/biometric-backend.ts";
import { CertificateIcon, FingerprintIcon, GenerateIcon, SecurityKeyIcon } from "../keychain-icons.tsx";
import type { KeychainCommands } from "./use-keychain-commands.ts";

/** The buttons that make keys and identities. They wait for the biometric backend, so that none moves later. */
export function KeychainToolbar({ commands }: { commands: KeychainCommands }) {
  const dispatch = useDispatch();
  const backend = useBiometricKeyBackend();
  if (!backend) return null;
  const ghost = (name: string, icon: ReactNode, onClick: () => void) => (
    <Button size="medium" variant="ghost" leftIcon={icon} onClick={onClick}>
      {name}
    </Button>
  );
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
      {ghost("Certificate", <CertificateIcon />, commands.addCertificate)}
      {backend !== "no" &&
        ghost(biometricBackends[backend].name, <FingerprintIcon />, () =>
          commands.generateBiometricKey(backend),
        )}
      {ghost("FIDO2", <SecurityKeyIcon />, commands.generateFIDO2Key)}
    </>
  );
}
