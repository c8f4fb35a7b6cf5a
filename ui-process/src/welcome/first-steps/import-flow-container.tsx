/*
 * Connects the import flow to the welcome machine: each callback becomes one machine event, a
 * finished import asks for the other-platforms screen, and the reset flag holds while the machine
 * is in the idle state of importing.
 */
import { ImportFlow } from "../../import/step/import-flow.tsx";
import { useWelcomeFlowSelector, useWelcomeFlowSend } from "../machine/welcome-flow-provider.tsx";
import { isIn } from "../machine/welcome-selectors.ts";

export function ImportFlowContainer() {
  const send = useWelcomeFlowSend();
  return (
    <ImportFlow
      needToResetImport={useWelcomeFlowSelector(isIn("screens.importData.idle"))}
      onGoToMainFlow={() => send({ type: "GO_TO_MAIN_IMPORT_FLOW" })}
      onStartImport={(data) => send({ type: "START_IMPORT", data })}
      onStopImport={() => send({ type: "STOP_IMPORT" })}
      onSkipImport={() => send({ type: "SKIP_IMPORT" })}
      onSuccessImport={() => send({ type: "GO_TO_OTHER_PLATFORMS_SCREEN" })}
    />
  );
}
