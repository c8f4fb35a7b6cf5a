import { createContext, type ReactNode, useCallback, useContext } from "react";
import { Provider } from "react-redux";
import { logout } from "#shared/actions/account.ts";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import type { StoreForUi } from "../../app/window/create-store-for-ui.ts";
import { DismissalContext } from "../../kit/dialogs/dismissal.ts";
import { listenToActions } from "../../kit/hooks/listen-to-actions.ts";
import { StyleProvider } from "../../kit/style-provider.tsx";

const WorkflowsContext = createContext<WorkflowRunner | undefined>(undefined);

/** The runner for workflows that a view starts, such as requests to another process. */
export function useWorkflows(): WorkflowRunner {
  const runner = useContext(WorkflowsContext);
  if (!runner) throw new Error("This view stands outside the window's providers.");
  return runner;
}

/** Wraps every React root of a window. */
export function CommonProviders({ runner, store, children }: StoreForUi & { children: ReactNode }) {
  // A question about an account's data is obsolete once the user has logged out.
  const onLogout = useCallback(
    (dismiss: () => void) => listenToActions(runner, logout.success.type, () => dismiss()),
    [runner],
  );
  return (
    <WorkflowsContext value={runner}>
      <Provider store={store}>
        <DismissalContext value={onLogout}>
          <StyleProvider>{children}</StyleProvider>
        </DismissalContext>
      </Provider>
    </WorkflowsContext>
  );
}
