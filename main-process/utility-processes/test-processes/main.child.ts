/*
 * Runs an orchestrator in a process of its own and sends the IPC id of one service process to the
 * parent, which can then kill this process.
 */
import type { UtilityProcesses } from "#shared/bridge-modules.ts";
import { UTILITY_PROCESSES_MODULE } from "#shared/channels.ts";
import { DeviceSettings } from "#shared/device-settings/device-settings.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { SettingsFile } from "#shared/node/settings-file.ts";
import { connectedLinks } from "#testing/connected-links.ts";
import { NodeProcessOrchestrator } from "../node-process-orchestrator.ts";

// A main process with nothing but a service process, until it is killed.
const orchestrator = new NodeProcessOrchestrator({
  runner: { run: () => ({}) as never },
  dispatch() {},
  settingsFile: new SettingsFile(getEnvironment().userDataPath, new DeviceSettings()),
  scriptFolder: import.meta.dirname,
});
const [near, far] = connectedLinks();
// Not awaited, because `serve` resolves only after the link has closed.
orchestrator.serve(far);
process.send!(await near.use<UtilityProcesses>(UTILITY_PROCESSES_MODULE).requestServiceProcess());
