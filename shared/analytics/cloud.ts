/*
 * Describes a cloud account for analytics by its provider, its service and the kind of IP address
 * imported. `describeCloud` joins the three, taking the provider from the config's text and the
 * other two from its class.
 */
import {
  type AnyCloudConfig,
  AwsConfig,
  AzureConfig,
  type CloudConfigFields,
  DigitalOceanConfig,
} from "../records/cloud-config.ts";

/** Normalises a cloud provider's name, however an imported host or a group spells it. */
export function prepareCloudType(text: string): "AWS" | "Azure" | "Digital Ocean" {
  // Case is ignored, and any text without "aws" or "azure" counts as Digital Ocean, even an
  // unknown name.
  const type = text.toLowerCase();
  if (type.includes("aws")) return "AWS";
  return type.includes("azure") ? "Azure" : "Digital Ocean";
}

export function getCloudServiceByConfig(config: AnyCloudConfig): string {
  if (config instanceof AwsConfig) {
    return config.serviceType === "lightsail" ? "Amazon Lightsail" : "Amazon EC2";
  }
  if (config instanceof AzureConfig) return "Azure VMs";
  if (config instanceof DigitalOceanConfig) return "DigitalOcean Droplets";
  throw new Error(`An unknown cloud config: ${(config as CloudConfigFields).cloudType}`);
}

function getCloudImportedIpType(config: AnyCloudConfig): "public" | "private" {
  // Configs other than AWS are reported as "public" without a look at their fields.
  return config instanceof AwsConfig ? config.ipAddressType : "public";
}

/** What every event about a cloud account carries. */
export const describeCloud = (config: AnyCloudConfig) => ({
  cloudIntegration: prepareCloudType(config.cloudType),
  cloudService: getCloudServiceByConfig(config),
  ipType: getCloudImportedIpType(config),
});
