/** The parts of a model that a report about a stored record needs. */
export interface ReportedModel {
  entityName: string;
  /** The server id and the local key, where the record has them. */
  attributes: { id?: number | null; local_id?: number | null };
  collection?: { cryptorName?: string };
  cryptoFields: readonly string[];
  sodiumCryptoFields: readonly string[];
}

export function describeRecord({ entityName, attributes, collection }: ReportedModel) {
  return {
    kind: entityName,
    id: attributes.id ?? null,
    local_id: attributes.local_id ?? null,
    cryptor: collection?.cryptorName,
  };
}

/** Identifies a report, so that each is sent only once per run. */
export function reportKey({ entityName, attributes }: ReportedModel, what: string): string {
  return [entityName, attributes.id ?? "", attributes.local_id ?? "", what].join(":");
}
