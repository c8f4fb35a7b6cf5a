/** Whom to log in as; the name of the identity service stands in for a missing one. */
export function getSshUsername(
  identity: { readonly username: string | null } | null | undefined,
  context?: { readonly username?: string | null } | null,
): string {
  return identity?.username?.trim() || context?.username || "";
}
