import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { pack } from "#native/libvellmar/wire-format.ts";

export interface SoftwareSecurityKey {
  /** The files that `ssh-keygen` would write for a key on a device. */
  privateKey: string;
  publicKey: string;
  keyHandle: Buffer;
  /** What the device does when it is touched: all that follows the algorithm's name in the signature. */
  sign(request: { application: string; data: Uint8Array }): Buffer;
}

const TYPE = "sk-ssh-ed25519@openssh.com";
const TOUCHED = 1;

/** A security key in software, whose signatures every SSH server accepts as real. */
export function makeSoftwareSecurityKey(application = "ssh:"): SoftwareSecurityKey {
  const pair = generateKeyPairSync("ed25519");
  const point = Buffer.from(pair.publicKey.export({ format: "jwk" }).x!, "base64url");
  const keyHandle = Buffer.from("the handle of this key");
  const publicBlob = pack(TYPE, point, application);
  const secret = Buffer.concat([
    pack(7, 7, TYPE, point, application),
    Buffer.from([TOUCHED]),
    pack(keyHandle, "", "a comment"),
  ]);
  const file = Buffer.concat([
    Buffer.from("openssh-key-v1\0"),
    pack("none", "none", "", 1, publicBlob, secret),
  ]);
  let counter = 0;
  return {
    privateKey: `-----BEGIN OPENSSH PRIVATE KEY-----\n${file.toString("base64")}\n-----END OPENSSH PRIVATE KEY-----\n`,
    publicKey: `${TYPE} ${publicBlob.toString("base64")}`,
    keyHandle,
    sign({ application, data }) {
      const sha256 = (value: string | Uint8Array) => createHash("sha256").update(value).digest();
      const state = Buffer.concat([Buffer.from([TOUCHED]), pack(++counter)]);
      const signed = Buffer.concat([sha256(application), state, sha256(data)]);
      return Buffer.concat([pack(sign(null, signed, pair.privateKey)), state]);
    },
  };
}
