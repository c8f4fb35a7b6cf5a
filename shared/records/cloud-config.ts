import { deepEqual } from "../deep-equal.ts";
import type { Init } from "./base-entity.ts";

interface CloudConfigBase {
  local_id: number | null;
  id: number | null;
  updated_at: string | null;
}

export interface AwsConfigFields extends CloudConfigBase {
  cloudType: "aws";
  accessKeyId: string;
  secretAccessKey: string;
  region: string;
  ipAddressType: "public" | "private";
  serviceType: "ec2" | "lightsail";
}

export interface AzureConfigFields extends CloudConfigBase {
  cloudType: "azure";
  tenant_id: string;
  client_id: string;
  client_secret: string;
}

export interface DigitalOceanConfigFields extends CloudConfigBase {
  cloudType: "DigitalOcean";
  token: string;
}

export type CloudConfigFields = AwsConfigFields | AzureConfigFields | DigitalOceanConfigFields;
export type AnyCloudConfig = AwsConfig | AzureConfig | DigitalOceanConfig;

/** Credentials of a cloud account from which the hosts of a group are imported. */
abstract class CloudConfig implements CloudConfigBase {
  abstract readonly cloudType: CloudConfigFields["cloudType"];
  local_id: number | null;
  id: number | null;
  updated_at: string | null;

  constructor(fields: Init<CloudConfigBase>) {
    this.local_id = fields.local_id ?? null;
    this.id = fields.id ?? null;
    this.updated_at = fields.updated_at ?? null;
  }

  /** Whether every credential is filled in, so that the account can be asked. */
  abstract isFulfilled(): boolean;
}

export class AwsConfig extends CloudConfig implements AwsConfigFields {
  readonly cloudType = "aws";
  accessKeyId: string;
  secretAccessKey: string;
  region: string;
  ipAddressType: "public" | "private";
  serviceType: "ec2" | "lightsail";

  constructor(fields: Init<AwsConfigFields> = {}) {
    super(fields);
    this.accessKeyId = fields.accessKeyId ?? "";
    this.secretAccessKey = fields.secretAccessKey ?? "";
    this.region = fields.region ?? "";
    this.ipAddressType = fields.ipAddressType || "public";
    this.serviceType = fields.serviceType || "ec2";
  }

  isFulfilled(): boolean {
    return this.accessKeyId !== "" && this.secretAccessKey !== "" && this.region !== "";
  }
}

export class AzureConfig extends CloudConfig implements AzureConfigFields {
  readonly cloudType = "azure";
  tenant_id: string;
  client_id: string;
  client_secret: string;

  constructor(fields: Init<AzureConfigFields> = {}) {
    super(fields);
    this.tenant_id = fields.tenant_id ?? "";
    this.client_id = fields.client_id ?? "";
    this.client_secret = fields.client_secret ?? "";
  }

  isFulfilled(): boolean {
    return this.tenant_id !== "" && this.client_id !== "" && this.client_secret !== "";
  }
}

export class DigitalOceanConfig extends CloudConfig implements DigitalOceanConfigFields {
  readonly cloudType = "DigitalOcean";
  token: string;

  constructor(fields: Init<DigitalOceanConfigFields> = {}) {
    super(fields);
    this.token = fields.token ?? "";
  }

  isFulfilled(): boolean {
    return !this.isEmpty();
  }

  isEmpty(): boolean {
    return this.token === "";
  }
}

export function createCloudConfig(record: Init<CloudConfigFields>): AnyCloudConfig {
  switch (record.cloudType) {
    case "aws":
      return new AwsConfig(record);
    case "DigitalOcean":
      return new DigitalOceanConfig(record);
    case "azure":
      return new AzureConfig(record);
    default:
      throw new Error("Incorrect cloud config");
  }
}

/** Which machines of which account are meant, without how that is stored. */
export const cloudSettingsOf = (config?: CloudConfigFields | null) =>
  config ? { ...config, local_id: null, id: null, updated_at: null } : null;

export const sameCloudSettings = (
  one?: CloudConfigFields | null,
  other?: CloudConfigFields | null,
): boolean => deepEqual(cloudSettingsOf(one), cloudSettingsOf(other));
