/*
 * Gathers the icons of the Keychain in one place, some built from Material Design paths and some
 * taken over from the credentials module.
 */
import { mdiFingerprint, mdiKeyPlus, mdiLinkVariant, mdiTrayArrowDown } from "@mdi/js";
import { mapCredentialOptionIcon } from "../credentials/index.ts";
import { createPathIcon } from "../kit/index.ts";

export const GenerateIcon = createPathIcon("GenerateIcon", mdiKeyPlus);
export const FingerprintIcon = createPathIcon("FingerprintIcon", mdiFingerprint);
export const RelinkIcon = createPathIcon("RelinkIcon", mdiLinkVariant);
export const DownloadIcon = createPathIcon("DownloadIcon", mdiTrayArrowDown);
/**
 * Shares the credential icons, so a key looks the same here as in a host's form.
 */
export const { key: KeyIcon, certificate: CertificateIcon, fido: SecurityKeyIcon } = mapCredentialOptionIcon;
