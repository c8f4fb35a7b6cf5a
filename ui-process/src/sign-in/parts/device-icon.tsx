import { mdiCellphone, mdiUsbFlashDriveOutline } from "@mdi/js";
import { createPathIcon, type IconProps } from "../../kit/icons/create-icon.tsx";
import { LaptopIcon } from "../../kit/icons/interface-icons.tsx";

const PhoneIcon = createPathIcon("PhoneIcon", mdiCellphone);

const icons = new Map([
  ["Desktop", LaptopIcon],
  ["AccountManagement", LaptopIcon],
  ["iPhone", PhoneIcon],
  ["Google", PhoneIcon],
  ["FIDO2", createPathIcon("SecurityKeyIcon", mdiUsbFlashDriveOutline)],
]);

/** Draws nothing for a type that it does not know. */
export function DeviceIcon({ deviceType, ...props }: IconProps & { deviceType: string }) {
  const Icon = icons.get(deviceType);
  return Icon && <Icon {...props} />;
}
