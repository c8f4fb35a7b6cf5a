/*
 * Shows a notice for pending work, with a countdown, an Undo button and a way to close it. Either
 * choice dispatches an action that carries the notice's id, then removes the notice.
 */
import { useDispatch } from "react-redux";
import type { SnackNotification } from "#shared/state/snacks.ts";
import { universalUndo } from "#shared/undo.ts";
import { Countdown } from "../../base/snacks/countdown.tsx";
import { Snack, useRemainingTime } from "../../base/snacks/snack.tsx";
import { Button } from "../../kit/buttons/button.tsx";

const { processed, canceled } = universalUndo();

interface UndoSnackProps {
  snack: Extract<SnackNotification, { variant: "process" }>;
  onRemove: () => void;
}

/** Lets the user undo pending work, whichever process it runs in. */
export function UndoSnack({ snack, onRemove }: UndoSnackProps) {
  const { id, message, target } = snack;
  const dispatch = useDispatch();
  const remaining = useRemainingTime(snack);
  // Closing counts as consent and sends `processed`; only Undo sends `canceled`. The id is all
  // that ties the answer to the waiting work.
  const end = (outcome: typeof processed | typeof canceled) => {
    dispatch(outcome({ id }));
    onRemove();
  };
  return (
    <Snack
      remaining={remaining}
      onClose={() => end(processed)}
      start={remaining && <Countdown remaining={remaining} />}
      actions={
        <Button size="small" color="regular" onClick={() => end(canceled)}>
          Undo
        </Button>
      }
    >
      {message} {target}
    </Snack>
  );
}
