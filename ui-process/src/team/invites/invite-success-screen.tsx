/*
 * Tells the user that the invitations went out, and leaves closing to onDone.
 */
import { DoneScreen } from "../parts/wizard.tsx";

export function InviteSuccessScreen({ onDone }: { onDone(): void }) {
  return <DoneScreen title="The invites have been sent!" onDone={onDone} />;
}
