import { CRASH_REPORTS_MODULE } from "#shared/channels.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { loadFromBridge } from "./load-from-bridge.ts";

const reports = loadFromBridge(CRASH_REPORTS_MODULE);
crashReporting.start((report) => reports.keep(report));
