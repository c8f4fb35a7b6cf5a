import type { AnyCloudConfig } from "#shared/records/cloud-config.ts";
import { CloudSyncError } from "./cloud-sync-error.ts";

/** A machine of a cloud account, in the fields of the host that stands for it. */
export interface CloudHost {
  label: string;
  address: string;
  cloud_instance_id: string;
  cloud_instance_type: "Amazon AWS" | "azure" | "DigitalOcean";
  os_name: string | undefined;
}

/** All machines of the account that can be connected to. Undefined means that nothing was asked. */
export async function fetchCloudHosts(config: AnyCloudConfig): Promise<CloudHost[] | undefined> {
  if (!config.isFulfilled()) {
    if (config.cloudType === "azure") return undefined;
    throw new CloudSyncError("The cloud's credentials are incomplete.", config);
  }
  // Each cloud's code is loaded on first use.
  switch (config.cloudType) {
    case "aws":
      return (await import("./aws.ts")).fetchAwsHosts(config);
    case "azure":
      return (await import("./azure.ts")).fetchAzureHosts(config);
    case "DigitalOcean":
      return (await import("./digital-ocean.ts")).fetchDigitalOceanHosts(config);
  }
}

/** The first that matches wins: "Red Hat Enterprise Linux" is not just "linux". */
const osNames: [RegExp, string][] = [
  [/ubuntu/i, "ubuntu"],
  [/red/i, "redhat"],
  [/suse/i, "suse"],
  [/debian/i, "debian"],
  [/macos|osx/i, "osx"],
  [/linux/i, "linux"],
  [/cent/i, "centos"],
];

export const normalizeCloudOsName = (text: string | null | undefined): string | undefined =>
  osNames.find(([pattern]) => pattern.test(text ?? ""))?.[1];
