import type { CloudConfigFields } from "#shared/records/cloud-config.ts";

/** A cloud has refused a request, could not be reached, or has answered with something unexpected. */
export class CloudSyncError extends Error {
  override name = "CloudSyncError";
  /** The provider's name or id of the error. */
  readonly type: string;
  readonly #config: CloudConfigFields;

  constructor(message: string, config: CloudConfigFields, type?: string) {
    super(message);
    this.type = type || "Unknown error";
    this.#config = config;
  }

  /** No field, so that the credentials stay behind wherever the error is sent or described. */
  get config(): CloudConfigFields {
    return this.#config;
  }
}
