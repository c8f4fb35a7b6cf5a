import { createLocalAction } from "#shared/actions/create-action.ts";
import type { SerialOptions } from "#shared/connecting/serial-options.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";

/** What the user has entered for each step of one connection, so that a remounted page can show it again. */
export interface ConnectionStepValues {
  protocol?: {
    selectedProtocol?: "ssh" | "mosh" | "telnet";
    sshPort?: number | "";
    sshPortForMosh?: number | "";
    telnetPort?: number | "";
    moshCommand?: string;
  };
  serialOptions?: Partial<SerialOptions>;
  identity?: { address?: string; username?: string };
  keyboardInteractivePrompts?: { questionId?: string; answers?: string[] };
  keyboardInteractiveAuthMethod?: { selectedAuthMethod?: string };
  authInteractive?: { password?: string; selectedAuthMethod?: string };
  requestPassphrase?: { passphrase?: string };
  requestPIN?: { pin?: string };
  discoverableKeys?: { selectedKey?: string };
  chooseKey?: { selectedKey?: string; invalidKey?: boolean };
  requestSignature?: { request?: SignatureState };
  /** The key that this attempt logs in with, whose passphrase may be asked for. */
  pickedKey?: { key?: SshKey };
}

export interface SignatureState {
  /** The question that the signature answers. */
  questionId: string;
  isSignatureRequested?: boolean;
  state?: "Generating" | "Success" | "Error" | "Cancelled";
  /** Cancels a signature that the device is still waiting for, and reports whether it did. */
  cancel?: () => Promise<boolean>;
}

export type StepName = keyof ConnectionStepValues;

type StepUpdate = {
  [Name in StepName]: { stepName: Name; stepProps: Partial<ConnectionStepValues[Name]> };
}[StepName];

// Local actions, because what is typed here must not reach another process before the user submits it.
export const updateConnectionStep = createLocalAction<{ step: StepUpdate; connectionId: string }>(
  "UPDATE_CONNECTION_STEP",
);
export const initConnectionSteps = createLocalAction<string>("INIT_CONNECTION_STEPS");
export const clearConnectionSteps = createLocalAction<string>("CLEAR_CONNECTION_STEPS");

interface ConnectionFlowStepsState {
  connections: Record<string, ConnectionStepValues>;
}

const initialState: ConnectionFlowStepsState = { connections: {} };

/** A plain reducer, because the values hold live records that must be neither frozen nor copied. */
export function connectionFlowSteps(
  state = initialState,
  action: { type: string },
): ConnectionFlowStepsState {
  if (updateConnectionStep.match(action)) {
    const { step, connectionId } = action.payload;
    const values = state.connections[connectionId];
    const merged = { ...values?.[step.stepName], ...step.stepProps };
    return withValues(state, connectionId, { ...values, [step.stepName]: merged });
  }
  if (initConnectionSteps.match(action)) {
    // The settings of a serial port stand there to be corrected; anything else is asked anew.
    const { serialOptions } = state.connections[action.payload] ?? {};
    return withValues(state, action.payload, { serialOptions });
  }
  if (clearConnectionSteps.match(action)) {
    const { [action.payload]: _, ...connections } = state.connections;
    return { connections };
  }
  return state;
}

const withValues = (state: ConnectionFlowStepsState, connectionId: string, values: ConnectionStepValues) => ({
  connections: { ...state.connections, [connectionId]: values },
});

export const connectionStepSelector = <Name extends StepName>(
  state: UiState,
  connectionId: string,
  name: Name,
): ConnectionStepValues[Name] => state.connectionFlowSteps.connections[connectionId]?.[name];
