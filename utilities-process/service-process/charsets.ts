import { StringDecoder } from "node:string_decoder";
import iconv from "iconv-lite";

/** Keeps an incomplete character at the end of one piece until the next piece arrives. */
export interface CharsetDecoder {
  write(bytes: Uint8Array): string;
  end(): string;
}

export function isUtf8(charset: string): boolean {
  return /^utf-?8$/i.test(charset);
}

export function isCharsetSupported(charset: string): boolean {
  return isUtf8(charset) || iconv.encodingExists(charset);
}

export function encodeWithCharset(text: string, charset: string): Buffer {
  return isUtf8(charset) ? Buffer.from(text) : iconv.encode(text, charset);
}

export function decodeWithCharset(bytes: Uint8Array, charset: string): string {
  return isUtf8(charset) ? asBuffer(bytes).toString() : iconv.decode(asBuffer(bytes), charset);
}

export function getCharsetDecoder(charset: string): CharsetDecoder {
  if (isUtf8(charset)) {
    const decoder = new StringDecoder("utf8");
    return {
      write: (bytes) => decoder.write(asBuffer(bytes)),
      end: () => decoder.end(),
    };
  }
  const decoder = iconv.getDecoder(charset);
  return {
    write: (bytes) => decoder.write(asBuffer(bytes)),
    end: () => decoder.end() ?? "",
  };
}

function asBuffer(bytes: Uint8Array): Buffer {
  return Buffer.isBuffer(bytes) ? bytes : Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}
