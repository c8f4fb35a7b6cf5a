/*
 * Shows the portal for feature requests in a frame, signed in with a token where possible. The
 * page first picks an address from the current path and the user's team, or shows a card when the
 * service has none. The inner component then asks for the token and mounts the frame only when
 * that request has ended, so the portal is not loaded twice. A network error leads to an offline
 * screen, and any other refusal to the portal without a token.
 */
import { useEffect, useState } from "react";
import { useSelector } from "react-redux";
import { getProductboardToken } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { currentPathSelector } from "#shared/state/navigation.ts";
import { isTeamSelector, usernameSelector } from "#shared/state/user.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { OfflineEmblem } from "../../kit/icons/emblems.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { EmptyScreenCard, EmptyScreenIcon, EmptyScreenWrapper } from "../../kit/layout/empty-screens.tsx";
import { isNetworkError } from "../../sign-in/sign-in-errors.ts";
import { useOutsideServices } from "../../sign-in/use-outside-services.ts";
import { BulbIcon } from "../settings-icons.tsx";
import { PORTAL_PATH } from "./portal-pages.ts";

const HIGHLIGHTING_IDEA = "/c/70-highlight-terminal-syntax-by-a-regex";

const useStyles = defineStyles()({
  loading: { gap: 10, color: "var(--text-secondary)" },
  frame: { position: "absolute", inset: 0, width: "100%", height: "100%", border: "none" },
});

export function IdeasPortalPage() {
  // Cuts off the prefix to leave the page's name: "/productboard/main" gives "main".
  const page = useSelector(currentPathSelector).slice(PORTAL_PATH.length);
  const isTeam = useSelector(isTeamSelector);
  const username = useSelector(usernameSelector);
  const portals = useOutsideServices()?.featurePortals;
  if (!portals) return null;

  // Only the main page has a team variant. The highlighting idea is a path within the general
  // portal, so team members are led there too.
  const site = page === "main" && isTeam ? portals.team : portals.general;
  if (site) {
    const address = page === "keywords highlighting" ? site + HIGHLIGHTING_IDEA : site;
    return <Portal key={username} address={address} isSignedIn={username !== ""} />;
  }
  return (
    <EmptyScreenWrapper>
      <EmptyScreenCard
        icon={
          <EmptyScreenIcon>
            <BulbIcon />
          </EmptyScreenIcon>
        }
        title="Request a Feature"
        text="This service has no place for feature requests."
      />
    </EmptyScreenWrapper>
  );
}

/**
 * The caller keys this component by user name, so another user gets a fresh mount. The token
 * request relies on that, as it runs once per mount.
 */
function Portal({ address, isSignedIn }: { address: string; isSignedIn: boolean }) {
  const { classes } = useStyles();
  const runner = useWorkflows();
  // Undefined means the token is still awaited, and an empty object means the portal opens without
  // one. Signed-out users start with the empty object and see the frame from the first render.
  const [access, setAccess] = useState<{ jwt?: string; isOffline?: boolean } | undefined>(
    isSignedIn ? undefined : {},
  );
  useEffect(() => {
    if (!isSignedIn) return;
    // If the service refuses a token, the portal can still be read without one.
    dispatchRequest(runner, getProductboardToken, undefined).then(setAccess, (error) =>
      setAccess({ isOffline: isNetworkError(error) }),
    );
  }, []);

  if (access?.isOffline) {
    return (
      <EmptyScreenWrapper>
        <EmptyScreenCard
          icon={<OfflineEmblem />}
          title="Offline"
          text="Please make sure that your internet connection is active to proceed."
        />
      </EmptyScreenWrapper>
    );
  }
  // The progress text stays in place behind the frame, which is positioned to fill the whole area,
  // so something is visible while the portal itself loads.
  return (
    <EmptyScreenWrapper className={classes.loading}>
      <CircularProgress size={16} />
      Loading ideas portal...
      {access && (
        <iframe
          title={access.jwt ? "productboard" : "Productboard"}
          src={access.jwt ? `${address}?token=${access.jwt}` : address}
          sandbox="allow-same-origin allow-scripts"
          className={classes.frame}
        />
      )}
    </EmptyScreenWrapper>
  );
}
