import { createCipheriv, createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

// Writes files in the forms of the programs from which the user can import.

/** Writes the files by their paths below the folder. */
export function writeFiles(folder: string, files: Record<string, string | Uint8Array>): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
}

/** PuTTY's sessions as the registry editor exports them: in UTF-16, with a byte-order mark. */
export function registryExport(sessions: Record<string, Record<string, string | number>>): Buffer {
  const key = "HKEY_CURRENT_USER\\Software\\SimonTatham\\PuTTY\\Sessions";
  const dataOf = (value: string | number) =>
    typeof value === "number"
      ? `dword:${value.toString(16).padStart(8, "0")}`
      : `"${value.replace(/["\\]/g, "\\$&")}"`;
  const sections = Object.entries(sessions).map(([name, values]) =>
    [
      `[${key}\\${name}]`,
      ...Object.entries(values).map(([field, value]) => `"${field}"=${dataOf(value)}`),
    ].join("\r\n"),
  );
  const text = ["Windows Registry Editor Version 5.00", `[${key}]`, ...sections, ""].join("\r\n\r\n");
  return Buffer.from(`\ufeff${text}`, "utf16le");
}

export function encryptForMobaXterm(text: string, masterPassword: string): string {
  const key = createHash("sha512").update(masterPassword).digest().subarray(0, 32);
  const vector = createCipheriv("aes-256-ecb", key, null).update(Buffer.alloc(16));
  return createCipheriv("aes-256-cfb8", key, vector).update(text).toString("base64");
}

/** The value of a MobaXterm bookmark, from its fields by their places. */
export const bookmark = (type: number, fields: Record<number, string>, fieldCount = 35): string =>
  `#${type}#${Array.from({ length: fieldCount }, (_, place) => fields[place] ?? (place ? "" : "0")).join("%")}`;

/** A "Password V2" value. */
export function encryptForSecureCrt(password: string, passphrase: string): string {
  const sha256 = (text: string) => createHash("sha256").update(text).digest();
  const length = Buffer.alloc(4);
  length.writeInt32LE(Buffer.byteLength(password));
  const cipher = createCipheriv("aes-256-cbc", sha256(passphrase), Buffer.alloc(16));
  const plain = Buffer.concat([length, Buffer.from(password), sha256(password)]);
  return `02:${Buffer.concat([cipher.update(plain), cipher.final()]).toString("hex")}`;
}

export interface SecureCrtKey {
  [name: string]: string | number | Buffer | string[] | SecureCrtKey;
}

/** SecureCRT's export. The kind of each value decides its element. */
export function secureCrtExport(keys: SecureCrtKey): string {
  const escaped = (text: string) => text.replace(/[&<"]/g, (character) => `&#${character.charCodeAt(0)};`);
  const elementsOf = (key: SecureCrtKey): string =>
    Object.entries(key)
      .map(([name, value]) => {
        const element = (tag: string, content: unknown) =>
          `<${tag} name="${escaped(name)}">${content}</${tag}>\n`;
        if (typeof value === "string") return element("string", escaped(value));
        if (typeof value === "number") return element("dword", value);
        if (Buffer.isBuffer(value)) return element("binary", value.toString("hex").replace(/../g, "$& "));
        if (!Array.isArray(value)) return element("key", `\n${elementsOf(value)}`);
        return element("array", value.map((item) => `<string>${escaped(item)}</string>`).join("\n"));
      })
      .join("");
  return `<?xml version="1.0" encoding="UTF-8"?>\n<VanDyke version="3.0">\n${elementsOf(keys)}</VanDyke>\n`;
}
