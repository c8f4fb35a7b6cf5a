/*
 * Supplies the texts and the icon for a FIDO2 device and tells whether it can ask for a PIN.
 */
import type { Fido2Device } from "#shared/fido/devices.ts";
import type { EntityPresenter } from "#shared/records/presenters.ts";

export const u2fDevicePresenter: EntityPresenter<Fido2Device> = {
  label: ({ product }) => product || "Security key",
  description: ({ manufacturer }) => manufacturer || "FIDO2 device",
  placeholder: () => "",
  icon: () => "hardware_key",
};

/**
 * All three must match, so a device that merely calls itself "Windows Hello" is not taken for it.
 */
const isWinHello = ({ manufacturer, product, path }: Fido2Device) =>
  manufacturer === "Microsoft Corporation" && product === "Windows Hello" && path === "windows://hello";

/** Whether keys on the device can be made to need its PIN. */
export const supportsPin = (device: Fido2Device): boolean =>
  device.pinProtection === "set" || isWinHello(device);
