/*
 * Decides what in the grid can be dragged, what can receive it, and sends the move after a drop.
 * The start of a drag stores the dragged snippets in a ref, which the question about a drop target
 * reads later, so onDragStart has to come first.
 */
import { useRef } from "react";
import { useSelector } from "react-redux";
import { moveSnippetToSnippetsPackage } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import { sameVault } from "#shared/records/vault.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import { noticingFailure } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import type { VirtualizedEntitiesProps } from "../../lists/index.ts";
import { isSnippet, type SnippetOrPackage } from "./use-snippet-commands.ts";

type DragProps = Pick<
  VirtualizedEntitiesProps<SnippetOrPackage>,
  "getItemDragBehaviour" | "onDragStart" | "onDrop"
>;

/** The grid's props by which snippets are dragged into a package of their own vault. */
export function useDragToPackage(): DragProps {
  const runner = useWorkflows();
  const editableVaults = useSelector(editableVaultsSelector);
  const dragged = useRef<Snippet[]>([]);
  return {
    getItemDragBehaviour(entity, isDragging) {
      // Unstored entities and those the user may not change are neither dragged nor dropped on.
      if (entity.local_id === null || !canUpdate(entity, editableVaults)) return undefined;
      if (isSnippet(entity)) return "draggable";
      // One snippet from another vault is enough to rule the package out for the whole drag.
      return isDragging && dragged.current.every((snippet) => sameVault(snippet, entity))
        ? "droppable"
        : undefined;
    },
    onDragStart(entities) {
      dragged.current = entities.filter(isSnippet);
    },
    onDrop({ over: snippetsPackage, dropped }) {
      // Snippets that already lie in the target are left out. Dropping three from packages 3, 5
      // and none on package 5 moves two, and if none remain no request is sent.
      const snippets = dropped
        .filter(isSnippet)
        .filter((each) => each.package?.local_id !== snippetsPackage.local_id);
      if (isSnippet(snippetsPackage) || snippets.length === 0) return;
      const request = dispatchRequest(runner, moveSnippetToSnippetsPackage, {
        snippetsPackage,
        snippets,
        cancelable: true,
      });
      // The cancellation is swallowed before noticingFailure sees the promise, so a user who
      // cancels gets no message about a failed move.
      void noticingFailure(
        runner,
        `Nothing was moved to ${snippetsPackage.label}`,
        request.catch(UserCancelDialogueError.swallow),
      );
    },
  };
}
