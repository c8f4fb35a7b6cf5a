/*
 * Turns the shared-terminal previews and pending start requests in the store into a callback that,
 * given a host's id, returns what its card should show, or undefined to leave the card as it is.
 */
import { useCallback } from "react";
import { useSelector } from "react-redux";
import type { Host } from "#shared/records/host.ts";
import { previewsSelector } from "#shared/state/multiplayer-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { MultiplayerPreview } from "../lazy-views.ts";

/** Marks the cards of hosts on which somebody of the team has a live terminal. */
export function useLiveHostInjector() {
  const previews = useSelector(previewsSelector);
  const requests = useSelector((state: RootState) => state.multiplayer.startSharingTerminalRequests);
  return useCallback(
    ({ id }: Pick<Host, "id">) => {
      // One predicate serves both lists, since previews and requests both carry a `hostId`. A
      // request alone marks nothing: the spinner appears only on a card that already has a
      // preview.
      const isOnHost = ({ hostId }: { hostId: number }) => hostId === id;
      if (id === null || !previews.some(isOnHost)) return undefined;
      return {
        endAdornment: <MultiplayerPreview hostId={id} />,
        alwaysShowEndAdornment: true,
        displaySpinner: Object.values(requests).some(isOnHost),
      };
    },
    [previews, requests],
  );
}
