/*
 * Draws the menu for a terminal without a session, whose one button starts sharing or leads to
 * sign-in. The button's look comes from a status in the store, which the sharing workflow updates
 * while it runs, so progress shows without any state kept here.
 */
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { toggleStartMultiplayerMenuOpened } from "#shared/state/multiplayer.ts";
import { getMultiplayerMenuStatus } from "#shared/state/multiplayer-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { useMultiplayerSharing } from "../use-multiplayer-sharing.ts";
import { CopyLinkButton, MenuHeader } from "./menu-parts.tsx";
import { useMenuStyles } from "./widget-styles.ts";

/** Offers to share a terminal that is not shared yet. */
export function StartMultiplayerMenu({ terminal }: { terminal: TerminalRecord }) {
  const { classes } = useMenuStyles();
  const { dispatch, getState } = useStore<RootState>();
  const { startMultiplayer, offerSignIn } = useMultiplayerSharing();
  const { id: terminalId, connectionId: connectionID } = terminal;
  const status = useSelector((state: RootState) => getMultiplayerMenuStatus(state, terminalId));

  function startSharingAndCopyLink(): void {
    // Reported before the sign-in check, so presses by users who are not signed in are counted
    // too.
    dispatch(analytics("shareTerminalButtonPressed", { terminalSharingSource: "Tab Widget", connectionID }));
    // Read at the moment of the click, as nothing drawn depends on it. The promise can be left
    // alone because `startMultiplayer` shows failures of the request in a notice.
    if (isUserAuthorizedSelector(getState())) return void startMultiplayer(terminal, "Tab Widget");
    // The menu is open, since its button was just clicked, so the toggle closes it before sign-in
    // is offered.
    dispatch(toggleStartMultiplayerMenuOpened({ terminalId }));
    void offerSignIn({ from: "Terminal Sharing" });
  }

  return (
    <>
      <MenuHeader>
        <CopyLinkButton status={status} onCopyLink={startSharingAndCopyLink} />
      </MenuHeader>
      <p className={classes.note}>
        Copy link to share this terminal session.
        <br />
        People who join will be visible here
      </p>
    </>
  );
}
