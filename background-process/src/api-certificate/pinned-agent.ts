import { createHash, X509Certificate } from "node:crypto";
import { Agent, type AgentOptions } from "node:https";
import { checkServerIdentity, type DetailedPeerCertificate } from "node:tls";
import { SSLVerificationError } from "#shared/errors.ts";
import { CertificatePinningToggle } from "#shared/feature-toggles.ts";
import { logger } from "#shared/logger/logger.ts";
import { apiCertificateChecked } from "#shared/state/api-certificate.ts";
import type { RootState } from "#shared/state/root-reducer.ts";

interface PinnedServer {
  /** The cloud service's host name; its subdomains are covered too. */
  host: string;
  /** SHA-256 digests, in lower-case hexadecimal, of the public keys that its chain may carry. */
  pins: readonly string[];
}

interface StateAccess {
  getState(): RootState;
  dispatch(action: ReturnType<typeof apiCertificateChecked>): unknown;
}

/**
 * The one agent for all TLS connections to the cloud service, requests and sockets alike. A connection whose
 * certificate chain has no pinned key is closed before a request is sent.
 */
export function createPinnedAgent(
  { host, pins }: PinnedServer,
  { getState, dispatch }: StateAccess,
  options: AgentOptions = {},
): Agent {
  // The store is updated with a delay, too late for two simultaneous connections.
  let hasFailed = getState().apiCertificate.failed;
  return new Agent({
    ...options,
    // A resumed TLS session presents no certificate to check.
    maxCachedSessions: 0,
    checkServerIdentity(hostname, certificate) {
      const nameError = checkServerIdentity(hostname, certificate);
      const isPinned = pins.length > 0 && hostname.endsWith(host) && CertificatePinningToggle.value();
      if (nameError || !isPinned) return nameError;

      const failed = !carriesPinnedKey(certificate as DetailedPeerCertificate, pins);
      if (failed !== hasFailed) dispatch(apiCertificateChecked({ failed }));
      hasFailed = failed;
      if (!failed) return undefined;
      const error = new SSLVerificationError();
      logger.exception(error.message, error);
      return error;
    },
  });
}

function carriesPinnedKey(certificate: DetailedPeerCertificate, pins: readonly string[]): boolean {
  if (pins.includes(digestOfPublicKey(certificate.raw))) return true;
  const { issuerCertificate: issuer } = certificate;
  // A root certificate names itself as its issuer.
  return issuer && issuer !== certificate ? carriesPinnedKey(issuer, pins) : false;
}

function digestOfPublicKey(certificate: Buffer): string {
  const { publicKey } = new X509Certificate(certificate);
  return createHash("sha256")
    .update(publicKey.export({ type: "spki", format: "der" }))
    .digest("hex");
}
