import { useCloudServiceAddress } from "../use-cloud-service-address.ts";
import { Note } from "./step.tsx";

/** Whoever is asked for an address wants to know who gets it. */
export function OwnServiceNote() {
  if (useCloudServiceAddress() !== "") return null;
  return <Note small>Your account stays on this computer: no other service is involved.</Note>;
}
