import { createHash, randomBytes, randomInt } from "node:crypto";

/** A token that the client stores and presents later. The service only keeps its hash. */
export const drawToken = () => randomBytes(32).toString("base64url");

export const hashToken = (token: string) => createHash("sha256").update(token).digest("base64url");

export const drawSalt = (length: number) => randomBytes(length).toString("base64");

const CODE_LENGTH = 8;

export const drawCode = () => String(randomInt(10 ** CODE_LENGTH)).padStart(CODE_LENGTH, "0");
