/*
 * Turns the wish to share a terminal into either an invite link on the clipboard or a notice that
 * names the reason. The store is asked first, and a start request is dispatched only if it shows
 * no obstacle. The answer to that request carries the link, while a failure is put into words and
 * ends in the same notice as an obstacle found beforehand.
 */
import { useStore } from "react-redux";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { explainFailure } from "#shared/failure.ts";
import { SERVICE_UNREACHABLE, SHARING_DISABLED_BY_TEAM } from "#shared/sharing/multiplayer-error.ts";
import { startMultiplayerRequest } from "#shared/state/multiplayer.ts";
import { isMultiplayerEnabled } from "#shared/state/multiplayer-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import {
  isAccessGrantedToUserSelector,
  isTeamSelector,
  teamMultiplayerSelector,
} from "#shared/state/user.ts";
import { windowClipboard } from "../base/desktop/clipboard.ts";
import { failureNotice } from "../base/snacks/failure-notice.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { useFreeFeatureGate } from "../sign-in/create-account/use-free-feature-gate.ts";

/** Why a signed-in user cannot share, if they cannot. */
function findObstacle(state: RootState): string | undefined {
  // The team checks below concern only team users for whom multiplayer is off. A user without a
  // team gets no obstacle here, so the request itself decides.
  if (isMultiplayerEnabled(state) || !isTeamSelector(state)) return undefined;
  if (!teamMultiplayerSelector(state)) return SHARING_DISABLED_BY_TEAM;
  // Reached when the team allows multiplayer and it is still not enabled: with access granted, the
  // service is what remains to blame.
  return isAccessGrantedToUserSelector(state)
    ? SERVICE_UNREACHABLE
    : "Your team has not given you access yet.";
}

/**
 * A rejected write is swallowed, so callers cannot learn from this function whether the link was
 * copied.
 */
export const copyInviteLink = (link: string) => void windowClipboard.writeText(link).catch(() => {});

export function useMultiplayerSharing() {
  const runner = useWorkflows();
  const { dispatch, getState } = useStore<RootState>();
  const offerSignIn = useFreeFeatureGate("terminalSharing");

  /** Shares a terminal of a signed-in user and copies its link, or tells why it cannot. */
  async function startMultiplayer(terminal: TerminalRecord, startSharingSource: string): Promise<void> {
    const { connectionId, host, windowId: targetWindowId } = terminal;
    const request = { connectionId, hostId: host.id ?? undefined, startSharingSource, targetWindowId };
    // Undefined means success. `??` skips the request once an obstacle is known; otherwise a
    // success yields the undefined of `copyInviteLink`, and a rejection yields what
    // `explainFailure` makes of it.
    const obstacle =
      findObstacle(getState()) ??
      (await dispatchRequest(runner, startMultiplayerRequest, request).then(
        ({ inviteLink }) => copyInviteLink(inviteLink),
        explainFailure,
      ));
    if (obstacle) dispatch(failureNotice("Could not start multiplayer", obstacle));
  }

  return { startMultiplayer, offerSignIn };
}
