import { deviceSettings } from "../device-settings/device-settings.ts";
import { SettingsFile } from "./settings-file.ts";

// Changes two settings together, prints when they are saved, and repeats until it is killed.
new SettingsFile(process.argv[2]!, deviceSettings);
const filling = "x".repeat(200_000);
for (let round = Number(deviceSettings.getItem("first") ?? 0) + 1; ; round++) {
  deviceSettings.setItem("first", String(round));
  deviceSettings.setItem("filling", filling + round);
  deviceSettings.setItem("last", String(round));
  await deviceSettings.saved();
  process.send?.(round);
}
