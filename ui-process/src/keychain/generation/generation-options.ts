/*
 * Defines the choices for generating a key and turns them into what the key library takes. The
 * forms keep numbers as text, as typed or picked; `checkRounds` judges them and the `to...`
 * functions convert them at the end. Keys made on a security key use just the encryption part,
 * through `toKeyProtection`, while `toKeygenOptions` builds on the same function for the other key
 * types.
 */
import { MAX_KDF_ROUNDS } from "#native/libvellmar/key-reader.ts";
import {
  DEFAULT_PUBLIC_KEY_COMMENT,
  EncodingMapping,
  type EncodingName,
  type KeygenOptions,
  type KeyProtection,
} from "#shared/records/key-types.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { getUniqueTitle } from "#shared/state/tab-titles.ts";

export interface EncryptionOptions {
  passphrase: string;
  keyEncoding: EncodingName;
  /** The text of a positive whole number. */
  keyRounds: string;
  /**
   * When off, the key is still encrypted with the passphrase, but `passphraseToStore` yields an
   * empty text in its place.
   */
  savePassphrase: boolean;
}

export interface GenerationOptions {
  keyName: KeyName;
  curveSize: string;
  keySize: string;
  mlDsaKeySize: string;
  encryptionOptions: EncryptionOptions;
}

type KeyName = "ED25519" | "ECDSA" | "RSA" | "MLDSA";

interface KeyTypeConfig {
  displayName: string;
  info: string;
  type: KeygenOptions["type"];
  /** The one further choice that the type has. */
  size?: { label: string; option: "curveSize" | "keySize" | "mlDsaKeySize"; choices: string[] };
}

/**
 * `size.option` names the field of `GenerationOptions` that holds the choice, so forms and
 * `toKeygenOptions` can read it without a case for each type. ED25519 has no size and thus no
 * second choice.
 */
export const KEY_TYPE_CONFIG: Record<KeyName, KeyTypeConfig> = {
  ED25519: {
    displayName: "ED25519",
    type: "ed",
    info: "Short, fast and secure. The best choice for most servers.",
  },
  ECDSA: {
    displayName: "ECDSA",
    type: "ec",
    info: "For servers whose policy asks for the NIST curves.",
    size: { label: "Elliptic curve size (bits)", option: "curveSize", choices: ["256", "384", "521"] },
  },
  RSA: {
    displayName: "RSA",
    type: "rsa",
    info: "For older servers and devices that accept nothing else.",
    size: { label: "Key size (bits)", option: "keySize", choices: ["2048", "3072", "4096"] },
  },
  MLDSA: {
    displayName: "ML-DSA",
    type: "ml-dsa",
    info: "Made to resist quantum computers. Few servers accept it yet.",
    size: { label: "Parameter set", option: "mlDsaKeySize", choices: ["44", "65", "87"] },
  },
};

/**
 * Keeps the order in which the table is written, which is also the order in which the form offers
 * the types.
 */
export const KEY_NAMES = Object.keys(KEY_TYPE_CONFIG) as KeyName[];
export const ENCODING_NAMES = Object.keys(EncodingMapping);
export const ED_ROUNDS = ["16", "100", "500"];
const MIN_ROUNDS = 16;
const MAX_SAFE_GENERATION_ROUNDS = 2000;

export const defaultEncryptionOptions: EncryptionOptions = {
  passphrase: "",
  keyEncoding: "AES-256",
  keyRounds: "100",
  savePassphrase: true,
};

export const defaultKeyGenerationValues: GenerationOptions = {
  keyName: "ED25519",
  curveSize: "521",
  keySize: "4096",
  mlDsaKeySize: "87",
  encryptionOptions: defaultEncryptionOptions,
};

/** The number that a typed text begins with, or undefined if the text is to be ignored. */
export function parseRounds(text: string): string | undefined {
  // `parseInt` stops at the first character that does not fit, so "12abc" gives "12" and "1e3"
  // gives "1". An empty text, "0" and "-5" give undefined.
  const rounds = Number.parseInt(text, 10);
  return Number.isSafeInteger(rounds) && rounds > 0 ? String(rounds) : undefined;
}

/** Rounds only matter with a passphrase. */
export function checkRounds({ passphrase, keyRounds }: EncryptionOptions): {
  error?: string;
  warning?: string;
} {
  const rounds = Number(keyRounds);
  if (passphrase === "") return {};
  // Written as a negation so that NaN, from a text that is no number, is refused as well; `rounds
  // < MIN_ROUNDS` would let it through.
  if (!(rounds >= MIN_ROUNDS)) return { error: `${MIN_ROUNDS} is the minimal value` };
  if (rounds > MAX_KDF_ROUNDS) return { error: `${MAX_KDF_ROUNDS} is the maximal value` };
  // 2000 passes silently and 2001 gets the warning, which does not stop the generation.
  if (rounds <= MAX_SAFE_GENERATION_ROUNDS) return {};
  return { warning: `Values greater than ${MAX_SAFE_GENERATION_ROUNDS} may result in slower performance` };
}

/**
 * Without a passphrase the encoding is left undefined, so the chosen cipher has no effect. The
 * rounds are converted either way.
 */
export const toKeyProtection = ({
  passphrase,
  keyEncoding,
  keyRounds,
}: EncryptionOptions): KeyProtection => ({
  password: passphrase,
  encoding: passphrase ? EncodingMapping[keyEncoding] : undefined,
  rounds: Number(keyRounds),
});

export const passphraseToStore = ({ passphrase, savePassphrase }: EncryptionOptions) =>
  savePassphrase ? passphrase : "";

export function toKeygenOptions(options: GenerationOptions): KeygenOptions {
  const { type, size } = KEY_TYPE_CONFIG[options.keyName];
  const protection = toKeyProtection(options.encryptionOptions);
  // The fields after the spread win, so `rounds` survives for "ed" alone. RSA with "4096" gives
  // `bits` 4096 and an empty curve; ECDSA with "521" gives the curve "P-521" and no `bits`;
  // ED25519 gives neither.
  return {
    ...protection,
    type,
    rounds: type === "ed" ? protection.rounds : undefined,
    bits: size && type !== "ec" ? Number(options[size.option]) : undefined,
    curve: type === "ec" ? `P-${options.curveSize}` : "",
    comment: DEFAULT_PUBLIC_KEY_COMMENT,
  };
}

/** A label that no stored key has. */
export const getUniqueKeyLabel = (state: RootState, base: string): string =>
  getUniqueTitle(
    base,
    state.entities.sshKeys.map(({ label }) => label),
  );
