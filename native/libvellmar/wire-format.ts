/** Encodes values in SSH's wire format: a number takes four bytes; texts and bytes are prefixed with their length. */
export function pack(...values: (number | string | Uint8Array)[]): Buffer {
  return Buffer.concat(
    values.flatMap((value) => {
      if (typeof value === "number") return [uint32(value)];
      const bytes = typeof value === "string" ? Buffer.from(value) : value;
      return [uint32(bytes.length), bytes];
    }),
  );
}

/** The bytes of a non-negative integer. A leading zero keeps its top bit from being read as a sign. */
export function integerBytes(bytes: Uint8Array): Buffer {
  const start = bytes.findIndex((byte) => byte !== 0);
  if (start < 0) return Buffer.alloc(0);
  const digits = bytes.subarray(start);
  return digits[0]! < 0x80 ? Buffer.from(digits) : Buffer.concat([Buffer.alloc(1), digits]);
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}
