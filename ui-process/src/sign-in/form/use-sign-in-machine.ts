import { useActor } from "@xstate/react";
import { useEffect, useRef, useState } from "react";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import {
  type SignInEvent,
  type SignInOptions,
  type SignInState,
  signInFlowMachine,
} from "./sign-in-flow-machine.ts";
import { useAuthFormContext } from "./use-authorization-form.ts";

export interface SignInMachine {
  state: SignInState;
  send(event: SignInEvent): void;
}

/** One machine for as long as the calling screen lives, working with the form logic around it. */
export function useSignInMachine(input: SignInOptions = {}): SignInMachine {
  const runner = useWorkflows();
  const { actions } = useAuthFormContext();
  const latestActions = useRef(actions);
  latestActions.current = actions;
  const [machine] = useState(() => signInFlowMachine(runner, () => latestActions.current));
  const [state, send] = useActor(machine, { input });

  const { email, password } = state.context;
  useEffect(() => actions.updateForm(email, password), [email, password]);
  return { state, send };
}
