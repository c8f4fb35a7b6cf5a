/*
 * Turns the codes kept in cloud settings into texts for display. The three label tables take their
 * keys from the field types in cloud-config.ts, so a stored code is looked up directly and a label
 * can be reworded without touching saved settings. Regions form a list instead, which also keeps
 * an order, and formatAwsRegion makes one line of text from an entry of it.
 */
import type { AwsConfigFields, CloudConfigFields } from "./cloud-config.ts";

// What the user reads for the values that cloud settings store. The stored ones are compared exactly.

export const formattedCloudTypes: Record<CloudConfigFields["cloudType"], string> = {
  aws: "AWS",
  DigitalOcean: "DigitalOcean",
  azure: "Azure",
};
export const formattedServiceType: Record<AwsConfigFields["serviceType"], string> = {
  ec2: "EC2",
  lightsail: "Lightsail",
};
export const formattedIpAddressType: Record<AwsConfigFields["ipAddressType"], string> = {
  public: "Public",
  private: "Private",
};
interface AwsRegion {
  /** What is stored. */
  name: string;
  displayName: string;
}

/**
 * Takes a whole entry, so a caller that has just a stored code must first find its entry in
 * awsRegions. The entry of eu-west-1 gives "eu-west-1 - Europe (Ireland)".
 */
export const formatAwsRegion = ({ name, displayName }: AwsRegion): string => `${name} - ${displayName}`;

/**
 * Entries are grouped by the area in the display name, not sorted by code: ap-south-2 (Hyderabad)
 * comes well before ap-south-1 (Mumbai), and the us-gov regions stand last, apart from the other
 * US ones. The readonly type prevents changes at compile time only; at run time this is one
 * ordinary array that its importers share.
 */
export const awsRegions: readonly AwsRegion[] = [
  { name: "us-east-2", displayName: "US East (Ohio)" },
  { name: "us-east-1", displayName: "US East (N. Virginia)" },
  { name: "us-west-1", displayName: "US West (N. California)" },
  { name: "us-west-2", displayName: "US West (Oregon)" },
  { name: "af-south-1", displayName: "Africa (Cape Town)" },
  { name: "ap-east-1", displayName: "Asia Pacific (Hong Kong)" },
  { name: "ap-south-2", displayName: "Asia Pacific (Hyderabad)" },
  { name: "ap-southeast-3", displayName: "Asia Pacific (Jakarta)" },
  { name: "ap-southeast-5", displayName: "Asia Pacific (Malaysia)" },
  { name: "ap-southeast-4", displayName: "Asia Pacific (Melbourne)" },
  { name: "ap-south-1", displayName: "Asia Pacific (Mumbai)" },
  { name: "ap-northeast-3", displayName: "Asia Pacific (Osaka)" },
  { name: "ap-northeast-2", displayName: "Asia Pacific (Seoul)" },
  { name: "ap-southeast-1", displayName: "Asia Pacific (Singapore)" },
  { name: "ap-southeast-2", displayName: "Asia Pacific (Sydney)" },
  { name: "ap-east-2", displayName: "Asia Pacific (Taipei)" },
  { name: "ap-southeast-7", displayName: "Asia Pacific (Thailand)" },
  { name: "ap-northeast-1", displayName: "Asia Pacific (Tokyo)" },
  { name: "ca-central-1", displayName: "Canada (Central)" },
  { name: "ca-west-1", displayName: "Canada West (Calgary)" },
  { name: "eu-central-1", displayName: "Europe (Frankfurt)" },
  { name: "eu-west-1", displayName: "Europe (Ireland)" },
  { name: "eu-west-2", displayName: "Europe (London)" },
  { name: "eu-south-1", displayName: "Europe (Milan)" },
  { name: "eu-west-3", displayName: "Europe (Paris)" },
  { name: "eu-south-2", displayName: "Europe (Spain)" },
  { name: "eu-north-1", displayName: "Europe (Stockholm)" },
  { name: "eu-central-2", displayName: "Europe (Zurich)" },
  { name: "il-central-1", displayName: "Israel (Tel Aviv)" },
  { name: "mx-central-1", displayName: "Mexico (Central)" },
  { name: "me-central-1", displayName: "Middle East (UAE)" },
  { name: "me-south-1", displayName: "Middle East (Bahrain)" },
  { name: "sa-east-1", displayName: "South America (São Paulo)" },
  { name: "us-gov-east-1", displayName: "AWS GovCloud (US-East)" },
  { name: "us-gov-west-1", displayName: "AWS GovCloud (US-West)" },
];
