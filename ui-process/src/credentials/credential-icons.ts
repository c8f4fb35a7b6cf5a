/*
 * Turns icon paths into components once, at module load, so that menus and forms can look up the
 * icon of a credential kind or use the one for identities.
 */
import {
  mdiAccountCircleOutline,
  mdiAccountOutline,
  mdiCertificateOutline,
  mdiFormTextboxPassword,
  mdiKeyVariant,
  mdiUsbFlashDriveOutline,
} from "@mdi/js";
import { createPathIcon, type Icon, KeyloomIcon } from "../kit/index.ts";
import type { CredentialKind } from "./credential-kinds.ts";

export const IdentityIcon = createPathIcon("IdentityIcon", mdiAccountCircleOutline);

/**
 * Typed as a full Record, so a new credential kind without an icon fails to compile.
 */
export const mapCredentialOptionIcon: Record<CredentialKind, Icon> = {
  username: createPathIcon("UserIcon", mdiAccountOutline),
  password: createPathIcon("PasswordIcon", mdiFormTextboxPassword),
  key: createPathIcon("KeyIcon", mdiKeyVariant),
  certificate: createPathIcon("CertificateIcon", mdiCertificateOutline),
  fido: createPathIcon("FidoIcon", mdiUsbFlashDriveOutline),
  keyloom: KeyloomIcon,
};
