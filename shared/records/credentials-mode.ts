/**
 * How the credentials of a host or group in a team vault reach its members: shared with the record, each
 * member's own, or the shared key of the team. Personal records have none.
 */
export type CredentialsMode = "credentials_sharing" | "no_credentials_sharing" | "multikey";
