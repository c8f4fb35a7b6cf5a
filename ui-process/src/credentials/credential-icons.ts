import {
  mdiAccountCircleOutline,
  mdiAccountOutline,
  mdiCertificateOutline,
  mdiFormTextboxPassword,
  mdiKeyVariant,
  mdiShieldKeyOutline,
  mdiUsbFlashDriveOutline,
} from "@mdi/js";
import { createPathIcon, type Icon } from "../kit/index.ts";
import type { CredentialKind } from "./credential-kinds.ts";

export const IdentityIcon = createPathIcon("IdentityIcon", mdiAccountCircleOutline);

export const mapCredentialOptionIcon: Record<CredentialKind, Icon> = {
  username: createPathIcon("UserIcon", mdiAccountOutline),
  password: createPathIcon("PasswordIcon", mdiFormTextboxPassword),
  key: createPathIcon("KeyIcon", mdiKeyVariant),
  certificate: createPathIcon("CertificateIcon", mdiCertificateOutline),
  fido: createPathIcon("FidoIcon", mdiUsbFlashDriveOutline),
  keyloom: createPathIcon("KeyloomIcon", mdiShieldKeyOutline),
};
