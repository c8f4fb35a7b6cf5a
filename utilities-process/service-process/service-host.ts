import type { ExecAnalytics } from "#shared/connecting/exec-analytics.ts";
import type { Link } from "#shared/link/link.ts";
import { ServiceProcessProvider } from "./service-process-provider.ts";
import { ServiceProcessServer } from "./service-process-server.ts";
import { SessionLogRegistry } from "./session-log/session-log-registry.ts";
import { SshServiceProvider } from "./ssh/ssh-service-provider.ts";
import type { SecurityKeySigner } from "./ssh/ssh-services.ts";

/** Serves the clients of this process. The returned function takes a client and resolves once it has gone. */
export function createServiceHost(services: {
  execAnalytics: ExecAnalytics;
  securityKeys: SecurityKeySigner;
  getKeepaliveInterval(): number;
  /** Called again and again while a file is on its way that must not be cut short. */
  onUploading(): void;
}): (client: Link) => Promise<void> {
  const sessionLogs = new SessionLogRegistry();
  const ssh = new SshServiceProvider({ services, sessionLogs });
  const provider = new ServiceProcessProvider(ssh, sessionLogs);
  return (client) => new ServiceProcessServer(client, provider, services.onUploading).listen();
}
