import * as keyReader from "./key-reader.ts";

declare global {
  var describeKeyText: (text: string) => unknown[];
}

/** The results of all reader functions for one text, in a fixed order. */
globalThis.describeKeyText = (text) => [
  keyReader.getKeyTypeFromPrivateKey(text),
  keyReader.checkPrivateKeyEncrypted(text),
  keyReader.validatePrivateKeyFormat(text),
  keyReader.validatePublicKeyFormat(text),
  keyReader.checkPublicKeyIsCertificate(text),
];
