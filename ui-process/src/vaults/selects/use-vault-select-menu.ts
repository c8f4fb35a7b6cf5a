import { UserCancelDialogueError } from "#shared/errors.ts";
import { applyVaultConfig, type VaultConfig } from "#shared/records/vault.ts";
import { inVault, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { requestConfirmDialog } from "../../base/dialogs/promised-dialogs.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useVaultMenuContext } from "../menus/use-vault-menus.ts";
import { getEntityFormContextMenuItems, type MenuEntity } from "../menus/vault-menu-items.tsx";
import { requestChangeVault } from "../request-change-vault.ts";

type Entry = MenuEntity & { local_id: number | null };

export interface VaultChoice {
  /** The edited record. */
  entry?: Entry;
  isValid?: boolean;
  isManualSave?: boolean;
  /** Changes where a new record, or one of a manual form, will be saved. */
  onChangeVault?: (target: VaultConfig) => void;
  focusRequiredFields?: () => void;
  /** Stores what was typed, hands over the record to move, and goes on with its new version. */
  moveRecord?: (move: (record: Entry) => Promise<Entry | undefined>) => Promise<void>;
}

const fillInQuestion = {
  title: "Fill in required fields",
  text: "Entities cannot be moved or copied before saving. Fill in all required fields first.",
  confirmButtonTitle: "Fill in",
  buttonColor: "accent",
} as const;

/** The entries of a form's vault select. */
export function useVaultSelectMenu({ entry, closeMenu, ...form }: VaultChoice & { closeMenu: () => void }) {
  const runner = useWorkflows();

  async function choose(vault: VaultRecord, wizardID: string): Promise<void> {
    closeMenu();
    if (!entry || inVault(entry, vault)) return;
    const targetState = applyVaultConfig(vault);
    if (form.onChangeVault && (entry.local_id === null || form.isManualSave))
      return form.onChangeVault(targetState);
    if (!form.isValid) {
      // The dialog gives the focus back as it closes, so the field takes it after that.
      const focusField = () => requestAnimationFrame(() => form.focusRequiredFields?.());
      await requestConfirmDialog(fillInQuestion).then(focusField, UserCancelDialogueError.swallow);
      return;
    }
    const move = async (record: Entry) => {
      const request = { operation: "Move", source: "EditForm", cancelable: false } as const;
      const moved = await requestChangeVault(runner, {
        ...request,
        entities: [record],
        targetState,
        wizardID,
      });
      return moved?.[0] as Entry | undefined;
    };
    await (form.moveRecord ?? ((moving) => moving(entry)))(move);
  }

  const context = useVaultMenuContext(closeMenu);
  return getEntityFormContextMenuItems({ ...context, entity: entry, action: "Create", onChange: choose });
}
