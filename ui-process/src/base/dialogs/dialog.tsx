import { lazy, Suspense, useEffect, useRef, useState } from "react";
import { useDispatch } from "react-redux";
import { destroyDialog, dialogOpened, showDialogImpl } from "#shared/actions/dialogs.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import type { DialogEntry } from "#shared/state/dialogs.ts";
import { ModalWrapper } from "../../kit/dialogs/dialog-frames.tsx";
import { dialogHost } from "./dialog-host.ts";
import { ErrorBoundary } from "./error-boundary.tsx";
import { type DialogRegistry, loadRegisteredDialog, type RegisteredDialog } from "./registered-dialog.ts";

/** The props that every dialog requested by name gets, besides those of its request. */
export interface DialogProps<Result = unknown> {
  requestMeta: DialogEntry["requestMeta"];
  dialogState: DialogEntry["state"];
  dialogOptions: DialogEntry["options"];
  /** An animated dialog calls these when it has finished opening and closing. */
  onDialogOpened: () => void;
  onDialogClosed: () => void;
  /** Ends the dialog with an answer. */
  closeDialog: (result?: Result) => void;
  /** Ends the dialog without an answer; the caller sees a cancellation. */
  closeDialogWithError: () => void;
  /** The same two callbacks, under the names that promised dialogs use. */
  onOk: (result?: Result) => void;
  onClose: () => void;
  /** For `KitDialog`. */
  container: Element | null;
}

/** The longest exit animation of any dialog. A hidden page runs no animations, so the caller would wait for ever. */
const LONGEST_EXIT_MS = 1000;

/** Shows one entry of the open dialogs and gives its request exactly one answer. */
export function Dialog({ entry, registry }: { entry: DialogEntry; registry: DialogRegistry }) {
  const { name, state, props, requestMeta, options } = entry;
  const requestId = requestMeta.requestId ?? "";
  const dispatch = useDispatch();
  const { animated, closeOnEscape, kit }: Partial<RegisteredDialog> = registry[name] ?? {};
  const [Content] = useState(() =>
    lazy(async () => ({ default: await loadRegisteredDialog(registry, name) })),
  );
  const decision = useRef({ isCancelled: false, result: undefined as unknown });
  const hasEnded = useRef(false);
  // The exit starts in this window only, so that another window showing the same dialog does not answer instead.
  const [isLeaving, setLeaving] = useState(false);
  const dialogState = isLeaving ? "closing" : state;

  const end = () => {
    if (hasEnded.current) return;
    hasEnded.current = true;
    const { isCancelled, result } = decision.current;
    const cancel = () => dispatch(showDialogImpl.failure(new UserCancelDialogueError(), requestId));
    try {
      if (isCancelled) cancel();
      else dispatch(showDialogImpl.success(result, requestId));
    } catch (error) {
      logger.exception(`The answer of the dialog "${name}" cannot be sent`, error);
      cancel();
    }
    dispatch(destroyDialog(requestId));
  };
  const decide = (isCancelled: boolean, result?: unknown) => {
    if (isLeaving || hasEnded.current) return;
    decision.current = { isCancelled, result };
    if (animated) setLeaving(true);
    else end();
  };
  // A form passes its submit event, which is not an answer.
  const closeDialog = (result?: unknown) => decide(false, isEvent(result) ? undefined : result);
  const closeDialogWithError = () => decide(true);

  useEffect(() => {
    if (!animated && dialogState === "opening") dispatch(dialogOpened(requestId));
    if (dialogState !== "closing") return;
    if (!animated) return end();
    const timer = setTimeout(end, LONGEST_EXIT_MS);
    return () => clearTimeout(timer);
  }, [dialogState]);

  const container = dialogHost();
  const dialogProps: DialogProps = {
    requestMeta,
    dialogState,
    dialogOptions: options,
    onDialogOpened: () => dispatch(dialogOpened(requestId)),
    onDialogClosed: end,
    closeDialog,
    closeDialogWithError,
    onOk: closeDialog,
    onClose: closeDialogWithError,
    container,
  };
  const content = (
    <ErrorBoundary onError={closeDialogWithError} onDialogClosed={end}>
      <Content {...props} {...dialogProps} />
    </ErrorBoundary>
  );
  return (
    <Suspense>
      {kit ? (
        content
      ) : (
        <ModalWrapper
          open
          container={container}
          closeOnEscape={closeOnEscape}
          {...options}
          onClose={closeDialogWithError}
        >
          {content}
        </ModalWrapper>
      )}
    </Suspense>
  );
}

const isEvent = (value: unknown): boolean =>
  value instanceof Event || (value as { nativeEvent?: unknown } | undefined)?.nativeEvent instanceof Event;
