import { SignJWT } from "jose/jwt/sign";
import { notFound } from "../rights.ts";
import type { Account } from "./accounts.ts";

/** Tells the portal for feature requests who the user is. The portal shares the secret. */
export function signPortalToken({ id, known_email, full_name }: Account): Promise<string> {
  const secret = process.env.VELLMAR_PORTAL_SECRET;
  if (!secret) throw notFound();
  return new SignJWT({ id, email: known_email, name: full_name })
    .setProtectedHeader({ alg: "HS256" })
    .setIssuedAt()
    .setExpirationTime("10m")
    .sign(new TextEncoder().encode(secret));
}
