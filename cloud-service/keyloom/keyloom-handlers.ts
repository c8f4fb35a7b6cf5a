/*
 * Connects the Keyloom operations of the API to the parts that read and change identities. Reading
 * goes through keylooms.reader, and changes go to keylooms with the whole session. The handlers
 * themselves decide when a security token is needed and who may see whose profile.
 */
import { notFound } from "../rights.ts";
import type { Handlers } from "../server/handlers.ts";
import type { ServiceParts } from "../service-parts.ts";

/** What the service does for the operations of Keyloom. */
export function makeKeyloomHandlers({ keylooms, passwords, rights, participants }: ServiceParts) {
  return {
    getKeyloom(_, { account, deviceId }) {
      const identity = keylooms.reader.describe(account.id, deviceId);
      // An empty answer has a device destroy its passkeys. They may be of an identity that this account never had.
      if (!identity && !keylooms.reader.hasHadIdentity(account.id)) throw notFound();
      return identity;
    },
    createKeyloom: (fields, session) => keylooms.create(session, fields),
    updateKeyloom: (changes, session) => keylooms.update(session, changes),
    deleteKeyloom({ security_token }, session) {
      // The result is not used, so a wrong token has to stop the deletion by throwing.
      passwords.requireSecurityToken(session.account, security_token);
      keylooms.delete(session);
    },
    uploadKeyloomPasskeys: (body, session) => keylooms.replaceDeviceKeys(session, body.device_bound_keys),
    updateKeyloomPasskeys({ add, remove = [], security_token = "" }, session) {
      const added = add?.security_key_bound_keys ?? [];
      // Adding a security key needs the token; a request that merely removes keys passes without
      // one.
      if (added.length > 0) passwords.requireSecurityToken(session.account, security_token);
      return keylooms.changeSecurityKeys(session, added, remove);
    },
    getVaultKeyloomProfiles({ id }, { account }) {
      // The asker must take part in the vault, or its members stay hidden behind a not found.
      const participation = rights.participation(account.id, id);
      if (!participation) throw notFound();
      return participants.list(participation.vault).map(({ user_id, email, full_name }) => ({
        user_id,
        email,
        full_name,
        keyloom_id: keylooms.reader.describePublicly(user_id),
      }));
    },
  } satisfies Partial<Handlers>;
}
