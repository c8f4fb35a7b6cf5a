/*
 * Builds the menu entries for chosen snippets and packages, both for the context menu of the cards
 * and for the menu of an open form. The choice is first cut down to stored records, then each
 * entry is shown or hidden by how many there are, of what kind, and what the vaults permit. The
 * form's variant reuses the same list for its one record, puts sharing in front and disables
 * everything until the form is saved. The handlers pass the work on to the snippet commands.
 */
import { useState } from "react";
import { useSelector } from "react-redux";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canDelete, canUpdate } from "#shared/vaults/permissions.ts";
import { CopyIcon, type MenuItemRecord, PencilIcon, TrashIcon } from "../../kit/index.ts";
import { useCollaborateItem } from "../../team/use-collaborate-item.tsx";
import { getEditTitle, useVaultContextMenuItems } from "../../vaults/index.ts";
import { RunIcon } from "../snippet-icons.ts";
import { isSnippet, type SnippetCommands, type SnippetOrPackage } from "./use-snippet-commands.ts";

/** The entries of a menu on snippets and packages. A record that was never saved has none. */
export function useSnippetMenuItems(
  menu: { items: SnippetOrPackage[]; wizardID: string } | undefined,
  commands: SnippetCommands,
  { closeMenu = () => {}, isInForm = false }: { closeMenu?: () => void; isInForm?: boolean },
): MenuItemRecord[] {
  const editableVaults = useSelector(editableVaultsSelector);
  const items = menu?.items.filter(({ local_id }) => local_id !== null) ?? [];
  // Called before the early return below, since React needs the same hooks in the same order on
  // every render.
  const vaultItems = useVaultContextMenuItems(menu && { ...menu, items }, closeMenu);
  const [first] = items;
  if (!first) return [];
  const isSingleCard = items.length === 1 && !isInForm;
  const snippets = items.filter(isSnippet);
  return [
    {
      name: "Run",
      icon: <RunIcon />,
      endAdornment: "Double Click or ⏎",
      visible: isSingleCard && isSnippet(first),
      // The assertion holds because the entry is visible only when the single item is a snippet.
      handler: () => void commands.runListed(snippets[0]!, "SnippetCellContextMenu"),
    },
    {
      name: getEditTitle(first, editableVaults),
      icon: <PencilIcon />,
      endAdornment: "E",
      visible: isSingleCard,
      handler: () => commands.edit(first),
    },
    ...vaultItems,
    {
      name: "Duplicate",
      icon: <CopyIcon />,
      visible: snippets.length === items.length && canUpdate(items, editableVaults),
      // Two snippets and a package give 2 against 3 in the test above, which hides the entry, so
      // no package is silently left out.
      handler: () => void commands.duplicate(snippets),
    },
    {
      name: "Remove",
      icon: <TrashIcon style={{ color: "var(--universal-danger)" }} />,
      visible: canDelete(items, editableVaults),
      handler: () => void commands.remove(items),
    },
  ];
}

/** The same for the menu of a form. Its entries act on the stored record, so they wait for the form's save. */
export function useFormMenuItems(
  form: { baseEntity: SnippetOrPackage; isSaved: boolean },
  commands: SnippetCommands,
): MenuItemRecord[] {
  // The initializer runs once, so the id stays the same for as long as the form is mounted.
  const [wizardID] = useState(() => crypto.randomUUID());
  const record = form.baseEntity;
  const items = useSnippetMenuItems({ items: [record], wizardID }, commands, { isInForm: true });
  const collaborateItem = useCollaborateItem();
  if (isSnippet(record)) {
    const hasSharingSelector = Boolean(record.targetHosts?.length);
    const wish = { entitiesToShare: { snippets: [record] }, entryPointForAnalytics: "Edit Snippet" };
    // Changing the array in place is fine here, as the hook above returns a new one on each call.
    items.unshift(collaborateItem({ ...wish, hasSharingSelector }));
  }
  return form.isSaved ? items : items.map((item) => ({ ...item, disabled: true }));
}
