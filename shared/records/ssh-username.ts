/** The user name to log in as; the identity service's name is the fallback. */
export function getSshUsername(
  identity: { readonly username: string | null } | null | undefined,
  context?: { readonly username?: string | null } | null,
): string {
  return identity?.username?.trim() || context?.username || "";
}
