import { useActorRef, useSelector } from "@xstate/react";
import { createContext, type ReactNode, useContext, useRef, useState } from "react";
import { useStore } from "react-redux";
import type { ActorRefFrom } from "xstate";
import type { RootState } from "#shared/state/root-reducer.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useAuthFormContext } from "../../sign-in/form/use-authorization-form.ts";
import type { WelcomeEvent } from "./welcome-context.ts";
import { type WelcomeState, welcomeMachine } from "./welcome-machine.ts";

const WelcomeFlowContext = createContext<ActorRefFrom<typeof welcomeMachine> | undefined>(undefined);

/** Runs one welcome machine for the screens below, working with the form logic above. */
export function WelcomeFlowProvider({ funnelId, children }: { funnelId: string; children: ReactNode }) {
  const runner = useWorkflows();
  const { getState } = useStore<RootState>();
  const { actions } = useAuthFormContext();
  const latestActions = useRef(actions);
  latestActions.current = actions;
  const [machine] = useState(() => welcomeMachine(runner, () => latestActions.current, getState));
  return (
    <WelcomeFlowContext value={useActorRef(machine, { input: { funnelId } })}>{children}</WelcomeFlowContext>
  );
}

function useActor() {
  const actor = useContext(WelcomeFlowContext);
  if (!actor) throw new Error("This view is outside the welcome flow.");
  return actor;
}

/** For the frame, which must not be drawn anew at every key. */
export function useWelcomeFlowSelector<Value>(select: (state: WelcomeState) => Value): Value {
  return useSelector(useActor(), select);
}

export const useWelcomeFlowSend = (): ((event: WelcomeEvent) => void) => useActor().send;

/** For a screen: it is drawn anew at every change. */
export function useWelcomeFlowActor() {
  const state = useWelcomeFlowSelector((whole) => whole);
  return { state, context: state.context, send: useWelcomeFlowSend() };
}
