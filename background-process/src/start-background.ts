import type { BootData } from "#shared/boot-data.ts";
import { BOOT_CHANNEL } from "#shared/channels.ts";
import { Link } from "#shared/link/link.ts";
import { processChannel } from "#shared/link/process-channel.ts";
import { createReplica } from "#shared/relay/create-replica.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { persistState } from "./persisted-state/persist-state.ts";

const mainLink = new Link(processChannel(process));
const bootData = await new Promise<BootData>((resolve) => {
  mainLink.on<BootData>(BOOT_CHANNEL, resolve);
});
const { store, follow } = createReplica(mainLink, bootData);
follow();
const stopPersisting = persistState(store, bootData.state.app.userDataPath);
store.dispatch(setAuthorized(true));

// The main process has gone, or asks us to end by hanging up.
await mainLink.closed;
stopPersisting();
process.exit(0);
