import { pack } from "../libvellmar/wire-format.ts";

/** The signature as a security key returns it. */
interface DeviceSignature {
  /** Raw for Ed25519; two integers in DER for ECDSA. */
  signature: Buffer;
  flags: number;
  counter: number;
}

/** The part of an SSH security key signature that follows the algorithm's name. */
export function signatureData(publicKey: string, { signature, flags, counter }: DeviceSignature): Buffer {
  const isEcdsa = publicKey.startsWith("sk-ecdsa");
  const blob = isEcdsa ? pack(...readDerIntegers(signature)) : signature;
  return Buffer.concat([pack(blob), Buffer.of(flags), pack(counter)]);
}

/** A sequence of two short integers: their lengths take one byte each. */
function readDerIntegers(der: Buffer): Buffer[] {
  const first = der.subarray(4, 4 + der[3]!);
  const start = 4 + first.length + 2;
  return [first, der.subarray(start, start + der[start - 1]!)];
}
