/** A passkey's public key names the identity that it belongs to, in one of two spellings. */
export function removeKeyloomPasskeyComment(publicKey: string): string {
  return publicKey.replace(/\s+#[Kk]eyloom - @\S+/g, "");
}
