import { useSelector as useMachineSelector } from "@xstate/react";
import { useSelector } from "react-redux";
import { hasDialogOfNameSelector } from "#shared/state/dialogs.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { fontFamilySelector, fontSizeSelector } from "#shared/state/terminal-settings.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import type { TerminalMediator } from "../sessions/terminal-mediator.ts";
import { useTerminalFloatingLayerId } from "../terminal/floating/terminal-floating-layer.tsx";
import * as selectors from "./machine/autocomplete-selectors.ts";
import { useAutocompleteMachine } from "./machine/use-autocomplete-machine.ts";
import { AutocompletePopupView } from "./view/autocomplete-popup-view.tsx";
import { CursorFloatingContainer } from "./view/cursor-floating-container.tsx";

interface TerminalAutocompletePopupProps {
  mediator: TerminalMediator;
  colorScheme: ColorSchemeRecord;
  isInSplitView: boolean;
}

const isSignInOffered = (state: RootState) => hasDialogOfNameSelector(state, ["FreeFeatures"]);

/** Suggests at the cursor what the user may want to type next. */
export function TerminalAutocompletePopup({
  mediator,
  colorScheme,
  isInSplitView,
}: TerminalAutocompletePopupProps) {
  const actor = useAutocompleteMachine(mediator, { isInSplitView });
  const isOpen = useMachineSelector(actor, selectors.isOpen);
  return isOpen && <OpenPopup actor={actor} mediator={mediator} colorScheme={colorScheme} />;
}

interface OpenPopupProps extends Omit<TerminalAutocompletePopupProps, "isInSplitView"> {
  actor: ReturnType<typeof useAutocompleteMachine>;
}

function OpenPopup({ actor, mediator: { terminalApi }, colorScheme }: OpenPopupProps) {
  const snapshot = useMachineSelector(actor, (snapshot) => snapshot);
  const layerId = useTerminalFloatingLayerId();
  const fontFamily = useSelector(fontFamilySelector);
  const fontSize = useSelector(fontSizeSelector);
  if (useSelector(isSignInOffered)) return null;
  return (
    <CursorFloatingContainer
      terminal={terminalApi}
      floatingPortalNodeId={layerId}
      isSticky={selectors.isInNavigateMode(snapshot) && !selectors.isAICommandSuggested(snapshot)}
      onPressOutside={() => {
        // A user who is already elsewhere, such as in the form for a new identity, comes back to the same rows.
        if (document.activeElement !== terminalApi.textareaElement) return;
        actor.send({ type: "dismiss", reason: "userClickedOutside" });
      }}
    >
      {(side) => (
        <AutocompletePopupView
          side={side}
          colorScheme={colorScheme}
          fontFamily={fontFamily}
          fontSize={fontSize}
          options={selectors.suggestions(snapshot)}
          info={selectors.selectInfo(snapshot)}
          activeIndex={selectors.selectedIndex(snapshot)}
          isFetchingPaths={selectors.isFetchingPaths(snapshot)}
          isSettingUpShellIntegration={selectors.isSettingUpShellIntegration(snapshot)}
          onOptionClick={(at) => {
            terminalApi.focus();
            actor.send({ type: "selectSuggestion", triggeredBy: "mouse click", at });
          }}
        />
      )}
    </CursorFloatingContainer>
  );
}
