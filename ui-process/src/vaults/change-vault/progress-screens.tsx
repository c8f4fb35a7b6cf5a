/*
 * Fills the last two steps of the dialog with plain notices: a spinning ring during the transfer,
 * then a message that names the target vault.
 */
import { getVaultName, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { DoneEmblem } from "../../kit/icons/emblems.tsx";
import { CircularProgress } from "../../kit/index.ts";
import { NoticeScreen } from "./wizard-screen.tsx";

/**
 * Takes no callbacks because the dialog cannot be dismissed during this step.
 */
export function ProcessingScreen() {
  const ring = (
    <CircularProgress enableTrackSlot size={64} thickness={4} style={{ color: "var(--button-accent)" }} />
  );
  return <NoticeScreen picture={ring} title="Processing" text="We need a few moments..." />;
}

export function SuccessScreen({ vault, operation }: { vault: VaultRecord; operation: "move" | "copy" }) {
  const text = `Everything has been ${operation === "move" ? "moved" : "copied"} to ${getVaultName(vault)}.`;
  return <NoticeScreen picture={<DoneEmblem />} title="Done!" text={text} />;
}
