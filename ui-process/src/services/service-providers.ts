import type { Connection } from "#shared/connecting/connection.ts";
import type { ServiceProvider } from "#shared/connecting/service-provider.ts";
import type { FilesClient } from "#shared/files/files-client.ts";
import type { Link } from "#shared/link/link.ts";
import type { HostFields } from "#shared/records/host.ts";
import type { ListedEntry } from "#shared/service-protocol/listed-entry.ts";
import type { SessionLogDecisions } from "#shared/service-protocol/service-client.ts";
import { InProcessServiceProvider } from "./in-process-service-provider.ts";
import { OutOfProcessServiceProvider } from "./out-of-process-service-provider.ts";
import { ServiceProviderFacade } from "./service-provider-facade.ts";

export interface ServiceProviders {
  /** Starts the window's own service host, so that its first session need not wait for that. */
  start(): Promise<void>;
  /** Sessions in the window's own service host. */
  inProcess: ServiceProvider;
  /** Sessions that each borrow a host. */
  outOfProcess: ServiceProvider;
  /** The provider for a connection that is not another person's shared terminal. */
  select(connection: Connection): ServiceProvider;
  /** Paths of this machine's serial ports. */
  listSerialPorts(): Promise<string[]>;
  /** The entries of a folder of this machine, whose path is absolute or begins with "~". */
  listLocalFolder(path: string): Promise<ListedEntry[]>;
  /** Files and copies in the window's own service host; a host that has died is replaced by a new one. */
  getFiles(): Promise<FilesClient>;
}

/** Creates a window's providers. */
export function createServiceProviders({
  borrow,
  decisions,
  getHosts,
}: {
  /** Connects to a service host that nobody else uses. */
  borrow: () => Promise<Link>;
  decisions: SessionLogDecisions;
  getHosts: () => readonly HostFields[];
}): ServiceProviders {
  const ownHost = new InProcessServiceProvider(borrow, decisions);
  const inProcess = new ServiceProviderFacade(ownHost, getHosts);
  const outOfProcess = new ServiceProviderFacade(
    new OutOfProcessServiceProvider(borrow, decisions),
    getHosts,
  );
  return {
    start: () => ownHost.start(),
    inProcess,
    outOfProcess,
    select: ({ protocol }) => (protocol === "local" ? outOfProcess : inProcess),
    listSerialPorts: () => ownHost.listSerialPorts(),
    listLocalFolder: (path) => ownHost.listLocalFolder(path),
    getFiles: () => ownHost.getFiles(),
  };
}
