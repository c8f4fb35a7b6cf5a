import "./report-crashes.ts";
import { provideEnvironment } from "#shared/environment/environment.ts";
import { receiveBootData } from "#shared/receive-boot-data.ts";
import { mainLink } from "./main-link.ts";

/** Whoever imports this module runs only once main has told who this page is and how things stand. */
export const bootData = await receiveBootData(mainLink);

provideEnvironment(() => bootData.environment);
