import { useCallback } from "react";
import { useStore } from "react-redux";
import { type DialogRequest, showDialog } from "#shared/actions/dialogs.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { windowId } from "../../base/window/window-identity.ts";

export type FreeFeature = "aiForSnippets" | "aiForAutocomplete" | "terminalSharing" | "backUpAndSync";

/**
 * For a feature that needs an account. The operation gives true at once to a user who is signed in; anybody else is
 * shown the feature and may sign up or in, and it gives whether they did.
 */
export function useFreeFeatureGate(variant: FreeFeature) {
  const runner = useWorkflows();
  const store = useStore<RootState>();
  return useCallback(
    async ({ from }: { from: string }): Promise<boolean> => {
      const isSignedIn = () => isUserAuthorizedSelector(store.getState());
      if (isSignedIn()) return true;
      const request: DialogRequest = {
        dialog: "FreeFeatures",
        target: windowId(),
        props: { variant, from },
        options: { closeOnBackdropClick: false },
      };
      await showDialog(runner, request).catch(UserCancelDialogueError.swallow);
      return isSignedIn();
    },
    [runner, store, variant],
  );
}
