import type { BootData } from "#shared/boot-data.ts";
import { BOOT_CHANNEL } from "#shared/channels.ts";
import { mainLink } from "./main-link.ts";

/** Whoever imports this module runs only once main has told who this page is and how things stand. */
export const bootData = await new Promise<BootData>((resolve) => {
  mainLink.on<BootData>(BOOT_CHANNEL, resolve);
});
