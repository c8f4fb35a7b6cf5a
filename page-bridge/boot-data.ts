import "./report-crashes.ts";
import { provideEnvironment } from "#shared/environment/environment.ts";
import { allowAllToggles } from "#shared/feature-toggles.ts";
import { receiveBootData } from "#shared/receive-boot-data.ts";
import { mainLink } from "./main-link.ts";

/** Importers of this module only run once the main process has sent this page's id and the initial state. */
export const bootData = await receiveBootData(mainLink);

provideEnvironment(() => bootData.environment);
if (bootData.isWorkbench) allowAllToggles();
