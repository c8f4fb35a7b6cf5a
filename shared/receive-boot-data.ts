import type { BootData } from "./boot-data.ts";
import { BOOT_CHANNEL } from "./channels.ts";
import { deviceSettings } from "./device-settings/device-settings.ts";
import type { Link } from "./link/link.ts";

/** Resolves once main has sent the boot data. From that message on, this process follows the device settings. */
export function receiveBootData<Data extends Pick<BootData, "deviceSettings"> = BootData>(
  main: Link,
): Promise<Data> {
  return new Promise((resolve) => {
    main.on<Data>(BOOT_CHANNEL, (boot) => {
      // Synchronously, because a change may be the very next message.
      deviceSettings.follow(main, boot.deviceSettings);
      resolve(boot);
    });
  });
}
