import { createContext, type ReactNode, useContext } from "react";
import { Provider } from "react-redux";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import type { StoreForUi } from "../../app/window/create-store-for-ui.ts";
import { StyleProvider } from "../../kit/style-provider.tsx";

const WorkflowsContext = createContext<WorkflowRunner | undefined>(undefined);

/** Runs the workflows that a view starts, such as those that ask another process for work. */
export function useWorkflows(): WorkflowRunner {
  const runner = useContext(WorkflowsContext);
  if (!runner) throw new Error("This view stands outside the window's providers.");
  return runner;
}

/** Stands around every view root of a window. */
export function CommonProviders({ runner, store, children }: StoreForUi & { children: ReactNode }) {
  return (
    <WorkflowsContext value={runner}>
      <Provider store={store}>
        <StyleProvider>{children}</StyleProvider>
      </Provider>
    </WorkflowsContext>
  );
}
