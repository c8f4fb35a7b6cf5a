/** A passkey's public key names the identity that it belongs to, in one of two spellings. */
export function removeKeyloomPasskeyComment(publicKey: string): string {
  return publicKey.replace(/\s+#[Kk]eyloom - @\S+/g, "");
}

/** Replaces any marker that the line has. A line feed at its end stays there. */
export function appendKeyloomPasskeyComment(publicKey: string, username: string): string {
  const line = removeKeyloomPasskeyComment(publicKey).replace(/\n$/, "");
  return `${line} #Keyloom - @${username}${publicKey.endsWith("\n") ? "\n" : ""}`;
}

/** Type and key data, by which passkeys are compared. */
export const withoutComments = (publicKey: string): string => publicKey.trim().split(/\s+/, 2).join(" ");
