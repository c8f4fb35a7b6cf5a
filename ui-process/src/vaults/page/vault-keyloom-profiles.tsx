/*
 * Adds a button that opens a popover with the Keyloom profiles of a vault's members, where the
 * user can open a profile or copy the passkeys or profile links of the vault. Opening only
 * dispatches a fetch; the popover reads what the store holds through selectors, so it appears at
 * once and follows the store as it changes. `position` serves both as the popover's place and as
 * its open state, and copying closes it through `onCopied`.
 */
import { type MouseEvent, useRef, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { teamOwnerIdSelector, userIdSelector } from "#shared/state/user.ts";
import {
  fetchVaultKeyloomProfiles,
  getKeyloomProfileLink,
  keyloomSiteSelector,
  selectVaultKeyloomIDs,
  selectVaultKeyloomPasskeys,
  selectVaultKeyloomProfiles,
} from "#shared/state/vault-keyloom-profiles.ts";
import { extractVisibleVaultMembers, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { windowClipboard } from "../../base/desktop/clipboard.ts";
import { openExternal } from "../../base/desktop/open-external.ts";
import {
  Button,
  defineStyles,
  ExternalLinkIcon,
  getLettersForAvatar,
  getUserColor,
  InlineButton,
  KeyloomIcon,
  Popover,
  PresenceEffectIcon,
  Typography,
} from "../../kit/index.ts";
import { scrollingArea } from "../../kit/shared-rules.ts";

/**
 * The least time between two fetches from one button. Presses within it still open the popover,
 * with the data at hand.
 */
const REFRESH_PAUSE_MS = 500;

/**
 * `contents` gives the wrapper no box of its own, so the button is laid out as a direct item of
 * the card's row. The popover is limited in height and hides its overflow, which leaves the
 * scrolling to `list` and keeps the footer in view.
 */
const useStyles = defineStyles()({
  contents: { display: "contents" },
  popover: {
    display: "flex",
    flexDirection: "column",
    width: 250,
    maxHeight: 300,
    padding: 0,
    overflow: "hidden",
  },
  list: { display: "flex", flexDirection: "column", gap: 12, padding: 15, ...scrollingArea },
  member: { display: "flex", alignItems: "center", gap: 10 },
  text: { minWidth: 0 },
  email: { userSelect: "text" },
  external: { width: 10, height: 10, marginLeft: 3 },
  footer: {
    display: "flex",
    justifyContent: "center",
    gap: 6,
    padding: "10px 6px",
    borderTop: "1px solid var(--border-light)",
  },
});

/** Opens the Keyloom profiles of a vault's members. */
export function VaultKeyloomButton({ vault }: { vault: VaultRecord }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  // `undefined` while the popover is closed.
  const [position, setPosition] = useState<{ top: number; left: number }>();
  // Starts at minus infinity so that the first press fetches, however soon after loading it comes.
  // It is a ref because a change to it needs no redraw.
  const refreshedAt = useRef(Number.NEGATIVE_INFINITY);
  const eventProperties = {
    vaultID: vault.id,
    numberOfVaultMembers: extractVisibleVaultMembers(vault).length,
  };

  const open = ({ timeStamp, detail, clientX, clientY, currentTarget }: MouseEvent) => {
    // With presses at 1000, 1300 and 1600 ms, the first fetches, the second is 300 ms later and
    // doesn't, and the third is 600 ms after the last fetch and does. A skipped press doesn't move
    // the mark, so steady pressing can't put off the refresh for good.
    if (timeStamp - refreshedAt.current >= REFRESH_PAUSE_MS) {
      refreshedAt.current = timeStamp;
      dispatch(fetchVaultKeyloomProfiles.request({ vaultId: vault.id! }));
    }
    dispatch(analytics("vaultKeyloomButtonPressed", eventProperties));
    // A press by keyboard has no pointer position.
    const { bottom, right } = currentTarget.getBoundingClientRect();
    // `detail` is the click count, which is 0 for a click made by keyboard; the popover then hangs
    // from the button's lower right corner. As its own top right corner is placed at the point, it
    // extends down and to the left.
    setPosition(detail === 0 ? { top: bottom, left: right } : { top: clientY, left: clientX });
  };
  const close = () => setPosition(undefined);
  // React events bubble along the component tree, so clicks inside the popover would reach the
  // card, too, even if it is drawn elsewhere in the page. The wrapper stops those as well as the
  // button's own.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it only keeps clicks from the card
    <span className={classes.contents} onClick={(event) => event.stopPropagation()}>
      <Button size="small" variant="ghost" leftIcon={<KeyloomIcon />} onClick={open}>
        Keyloom
      </Button>
      <Popover
        open={position !== undefined}
        aria-label="Keyloom profiles"
        anchorReference="anchorPosition"
        anchorPosition={position}
        transformOrigin={{ vertical: "top", horizontal: "right" }}
        className={classes.popover}
        onClose={close}
      >
        <VaultKeyloomProfiles vaultId={vault.id} eventProperties={eventProperties} onCopied={close} />
      </Popover>
    </span>
  );
}

/**
 * Lists the members, with a link for those who have a `keyloom_id` and a plain note for the rest.
 * The user's own row and the owner's are marked separately, so one row can carry both marks.
 */
function VaultKeyloomProfiles(props: { vaultId: number | null; eventProperties: object; onCopied(): void }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const profiles = useSelector((state: RootState) => selectVaultKeyloomProfiles(state, props.vaultId));
  const passkeys = useSelector((state: RootState) => selectVaultKeyloomPasskeys(state, props.vaultId));
  const links = useSelector((state: RootState) => selectVaultKeyloomIDs(state, props.vaultId));
  const [userId, ownerId] = [useSelector(userIdSelector), useSelector(teamOwnerIdSelector)];
  const site = useSelector(keyloomSiteSelector);

  const openProfile = (name: string) =>
    openExternal({ title: `Keyloom - ${name}`, url: getKeyloomProfileLink(site, name) });
  // Makes both footer buttons, which are disabled together when the vault has no profile links.
  // `properties` is spread last, so it adds to the shared event properties and would win over one
  // of the same name.
  const copyButton = (label: string, lines: string[], event: string, properties?: object) => (
    <Button
      size="small"
      disabled={links.length === 0}
      onClick={() => {
        // Puts one entry on each line. The write isn't awaited, so the event is sent and the
        // popover closes without waiting for the clipboard.
        void windowClipboard.writeText(lines.join("\n"));
        dispatch(
          analytics(event, {
            ...props.eventProperties,
            numberOfKeyloomProfiles: links.length,
            ...properties,
          }),
        );
        props.onCopied();
      }}
    >
      {label}
    </Button>
  );
  return (
    <>
      <ul className={classes.list}>
        {profiles.map(({ user_id, keyloom_id, member: { email, full_name } }) => (
          <li key={user_id} className={classes.member}>
            <PresenceEffectIcon
              color={getUserColor(email, user_id)}
              letter={getLettersForAvatar({ email, fullName: full_name })}
            />
            <div className={classes.text}>
              <Typography ellipsis title={email} className={classes.email}>
                {email}
              </Typography>
              <Typography variant="body2" color="secondary">
                {keyloom_id ? (
                  <InlineButton color="accent" onClick={() => openProfile(keyloom_id.username)}>
                    Keyloom
                    <ExternalLinkIcon className={classes.external} />
                  </InlineButton>
                ) : (
                  "No Keyloom"
                )}
                {user_id === userId && "・You"}
                {user_id === ownerId && "・Owner"}
              </Typography>
            </div>
          </li>
        ))}
      </ul>
      <div className={classes.footer}>
        {copyButton("Copy passkeys", passkeys, "copyVaultKeyloomPasskeysButtonPressed", {
          numberOfKeyloomPasskeys: passkeys.length,
        })}
        {copyButton("Copy Keylooms", links, "copyVaultKeyloomProfilesButtonPressed")}
      </div>
    </>
  );
}
