import type { Host } from "../records/host.ts";

export const HOST_SHARING_PATH = "/host-sharing";
/** The address under which the program itself opens a host link. */
export const HOST_SHARING_DEEPLINK = `vellmar://app${HOST_SHARING_PATH}`;

/**
 * The link by which somebody else opens the same connection; it holds no secret. Without an account site that others
 * can reach, it leads straight into their program.
 */
export function buildHostSharingLink(host: Host, accountSite: string): string {
  const { port, identity, proxy } = host.getMergedSshConfig();
  const parameters = {
    ip: host.address,
    port,
    label: host.label,
    username: identity?.username,
    id: host.is_shared && host.id,
    os: host.os_name,
    proxy: Boolean(proxy),
  };
  const fragment = Object.entries(parameters)
    .filter(([, value]) => value)
    .map(([name, value]) => `${name}=${encodeValue(String(value))}`);
  return `${accountSite ? accountSite + HOST_SHARING_PATH : HOST_SHARING_DEEPLINK}#${fragment.join("&")}`;
}

/**
 * The reader decodes "%" three times: with the whole link, with the parameters and with the value. A value that looks
 * like an escape, such as the address "fe80::1%12", only survives that with two more layers.
 */
function encodeValue(value: string): string {
  const looksEscaped = /%[\da-f]{2}/i.test(value);
  return encodeURIComponent((looksEscaped ? value.replaceAll("%", "%2525") : value).toWellFormed());
}
