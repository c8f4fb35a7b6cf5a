/*
 * Translates a terminal's typing, session status, focus and password prompts into events for the
 * popup's state machine. Typed text is debounced, turned into a strategy and sent as input, while
 * the folder it names is listed in parallel and arrives as separate path events. Shell integration
 * is set up only when the actor receives its event. Subscriptions and pending timers are held in
 * one disposable store, which is emptied when the actor stops.
 */
import { fromCallback } from "xstate";
import type { ShellIntegrationStatus } from "#shared/connecting/service-provider.ts";
import { debounce } from "#shared/throttle.ts";
import { debounceUntilIdle } from "../../base/events/debounce-until-idle.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import type { AutocompleteEvent } from "../machine/autocomplete-context.ts";
import { type AutocompleteSnapshot, isOpen, suggestions } from "../machine/autocomplete-selectors.ts";
import { type LoadSpec, windowSpecs } from "../specs/spec-loader.ts";
import { deriveStrategy } from "../specs/strategy.ts";
import { PasswordPromptDetector } from "./password-prompt-detector.ts";
import { takeKeys } from "./popup-keys.ts";
import { RemotePathsFetcher } from "./remote-paths-fetcher.ts";

/**
 * Focus that returns within this time cancels the pause, so a brief loss of focus goes unnoticed.
 */
const PAUSE_DELAY_MS = 500;
const SPEC_PATIENCE_MS = 150;

type Send = (event: AutocompleteEvent) => void;
type Context = AutocompleteSnapshot["context"];

/**
 * The context is read once at the start, while `getSnapshot` is asked at each key for the state
 * the popup is in by then.
 */
interface Input {
  context: Context;
  getSnapshot(): AutocompleteSnapshot;
}

/** Turns what happens in a terminal into events of its popup's machine. */
export const TerminalEventsActor = fromCallback<{ type: "ACTIVATE" }, Input>(
  ({ input, sendBack, receive }) => {
    const { context } = input;
    const listeners = new DisposableStore();
    followLine(input, sendBack, listeners);
    followSession(context, sendBack, listeners);
    followAttention(context, sendBack, listeners);

    const detector = new PasswordPromptDetector();
    listeners
      .add(detector)
      .add(detector.onPrompt.subscribe((isShown) => sendBack({ type: "passwordPromptDetected", isShown })));
    detector.activate(context.mediator);

    // The outcome arrives as a status, and the end of the connection as an event of its own.
    receive(() => void context.mediator.setupShellIntegration().catch(() => {}));
    return () => listeners.dispose();
  },
);

function followLine({ context, getSnapshot }: Input, send: Send, listeners: DisposableStore): void {
  const { mediator, line, listLocalFolder } = context;
  const paths = new RemotePathsFetcher(mediator, listLocalFolder);
  void windowSpecs.loadNames();

  // The text may change during the wait for a strategy, so `isWanted` is asked again before
  // anything is sent. An empty line needs a check of its own, because `isTyped` holds only while
  // the user is typing.
  const complete = async (text: string, isWanted = () => line.isTyped(text)) => {
    const completeWith = async (loadSpec: LoadSpec) => {
      const strategy = await deriveStrategy(text, loadSpec);
      if (listeners.isDisposed || !isWanted()) return;
      // A strategy without a typed folder makes this give up the listing in progress.
      paths.follow(strategy.typedFolder);
      send({ type: "input", strategy });
    };
    // Otherwise the rows of an earlier text would stand, and could be chosen, for as long as a spec is loading.
    const withoutSpec = setTimeout(completeWith, SPEC_PATIENCE_MS, async () => undefined);
    // A spec that loads within 150 ms yields one input event. A slower one yields two: first a
    // strategy without the spec, then the full one.
    await completeWith(windowSpecs.loadSpec);
    clearTimeout(withoutSpec);
  };
  // The text is reported while the emulator draws, and the echo must reach the screen before we work.
  const completeSoon = debounceUntilIdle((text: string) => void complete(text));
  const close = () => {
    send({ type: "close" });
    paths.follow(undefined);
  };

  // Until the user has entered the list, every other key is the shell's.
  const takeKey = (key: string): boolean => {
    if (key !== "Escape" && key !== "ArrowDown") return false;
    const snapshot = getSnapshot();
    // In these states the keys are not handled here; once the list is entered, the popup's own
    // keyboard actor takes them.
    if (snapshot.matches("navigating") || snapshot.matches("activatingWithUi")) return false;
    const isShown = isOpen(snapshot);
    if (key === "Escape") {
      if (isShown) send({ type: "dismiss", reason: "userEscaped" });
      // Escape closes an open popup and is kept from the shell, except with vi keys, where the
      // shell needs it to change modes.
      return isShown && !mediator.terminalApi.shellIntegrationBridgeAddon.isEditedWithViKeys;
    }
    // The down arrow enters a list that has rows. Without one it asks for suggestions on an empty
    // line, and otherwise it stays the shell's.
    if (isShown && suggestions(snapshot).length > 0) send({ type: "updateActiveSuggestion", diff: 1 });
    else if (line.isEmpty) void complete("", () => line.isEmpty);
    else return false;
    return true;
  };

  listeners
    .add(paths)
    .add(completeSoon.cancel)
    .add(paths.onPaths.subscribe((result) => send({ type: "syncPaths", ...result })))
    .add(line.watch({ onKey: () => send({ type: "typing" }), onTyped: completeSoon, onLeft: close }))
    .add(mediator.terminalApi.onBufferChange.subscribe(close))
    .add(takeKeys(mediator.terminalApi, takeKey));
}

function followSession({ mediator }: Context, send: Send, listeners: DisposableStore): void {
  const tell = (status: ShellIntegrationStatus) => {
    if (status.type === "skipped") send({ type: "shellIntegrationSkipped" });
    if (status.type === "started") send({ type: "shellIntegrationStarted" });
    if (status.type === "succeeded") send({ type: "shellIntegrationActivated" });
    if (status.type === "failed") send({ type: "shellIntegrationFailed", reason: status.reason });
  };
  // A connection that fails and one that closes look the same to the popup.
  const end = () => send({ type: "disconnected" });
  listeners
    .add(mediator.onShellIntegrationStatus.subscribe(tell))
    .add(mediator.onDisconnect.subscribe(end))
    .add(mediator.onError.subscribe(end));
  // Autocomplete may have been turned on in a running session.
  if (mediator.shellIntegrationStatus?.type === "skipped") tell(mediator.shellIntegrationStatus);
}

function followAttention(
  { mediator: { terminalApi } }: Context,
  send: Send,
  listeners: DisposableStore,
): void {
  const pauseSoon = debounce(() => send({ type: "pause" }), PAUSE_DELAY_MS);
  listeners
    .add(pauseSoon.cancel)
    .add(terminalApi.onScroll.subscribe(() => send({ type: "dismiss", reason: "userScrolled" })))
    .add(terminalApi.onBlur.subscribe(() => pauseSoon()))
    .add(
      terminalApi.onFocus.subscribe(() => {
        // Without this, the pause from a blur less than 500 ms ago would still come after the
        // resume and stop a focused terminal.
        pauseSoon.cancel();
        send({ type: "resume" });
      }),
    );
  // A terminal that has no focus at the start will send no blur, so the pause has to be sent here.
  if (document.activeElement !== terminalApi.textareaElement) send({ type: "pause" });
}
