/*
 * Draws the floating panel at a shared terminal's cursor from the session in the store. The
 * participants and the session go into `useMultiplayerOverlayState`, which returns the overlay
 * type, the highlighted row and the callbacks. The type then decides between nothing, a small
 * button that expands, and a `Panel` made of `Row` and `Choice` elements. Clicks go back through
 * `chooseRow`, which dispatches an action, and the changed session renders the next type. Keys do
 * not arrive here: the hook listens for them on the document, and no button takes focus.
 */
import type { ReactNode } from "react";
import { useSelector } from "react-redux";
import type { SharedConnection } from "#shared/state/multiplayer.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { terminalFontSizeSelector } from "#shared/state/terminals-selectors.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { getColorSchemeName } from "#shared/terminal/color-schemes.ts";
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { CloseIcon } from "../../kit/icons/interface-icons.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { ellipsis } from "../../kit/shared-rules.ts";
import { StickyCursorPointer } from "../../terminal/floating/sticky-cursor-pointer.tsx";
import { useTerminalFloatingLayerId } from "../../terminal/floating/terminal-floating-layer.tsx";
import type { TerminalApi } from "../../terminal/terminal-api.ts";
import { multiplayerColors, useMultiplayerColors } from "../multiplayer-colors.ts";
import { NameWithAddress, ParticipantAvatar, type UIParticipant, useParticipants } from "../participants.tsx";
import { EnterKeyIcon, SharingIcon } from "../sharing-icons.ts";
import { useMultiplayerOverlayState } from "./use-multiplayer-overlay-state.ts";

/** Sizes are given for a terminal font of 14 pixels, and scale with it. */
const em = (pixels: number) => `${(pixels / 14).toFixed(3)}em`;
const { uiColorA10, uiColorA20, backgroundColor } = themeColors;
/**
 * Strips the browser's button look, because `row` styles both plain `div` rows and buttons, which
 * must look alike. `as const` keeps `textAlign` a literal, which the style types need.
 */
const reset = {
  border: "none",
  background: "none",
  color: "inherit",
  font: "inherit",
  textAlign: "left",
} as const;

/**
 * An em counts from the font size of its own element, so a rule that also sets `fontSize` scales
 * twice. In `row`, `em(28)` is 2em, or 28 pixels at a 14 pixel terminal font and 56 at 28. In
 * `pointer`, the font becomes 0.786em, about 11 pixels, so its `em(3)` padding comes to about 2.4
 * pixels rather than 3.
 */
const useStyles = defineStyles()({
  panel: {
    boxSizing: "border-box",
    padding: em(5),
    border: `1px solid ${multiplayerColors.accent}`,
    borderRadius: "var(--corner-radius-medium)",
    background: `linear-gradient(135deg, ${uiColorA20}, ${uiColorA10}, ${uiColorA10}, ${uiColorA20})`,
    backdropFilter: "blur(50px)",
    boxShadow: "0 2px 8px rgb(0 0 0 / 15%)",
    color: themeColors.foregroundColor,
    userSelect: "none",
    "& svg": { flexShrink: 0 },
  },
  fixedWidth: { width: 380 },
  compact: { padding: 0, borderRadius: 6 },
  pointer: { ...reset, display: "flex", padding: em(3), fontSize: em(11), cursor: "pointer" },
  row: {
    ...reset,
    boxSizing: "border-box",
    display: "flex",
    alignItems: "center",
    gap: em(8),
    width: "100%",
    height: em(28),
    padding: em(5),
    borderRadius: "var(--corner-radius-small)",
    whiteSpace: "nowrap",
  },
  icon: { display: "flex", justifyContent: "center", flexShrink: 0, width: em(19), fontSize: em(14) },
  avatar: { display: "flex", fontSize: em(11) },
  active: { background: multiplayerColors.accentA15, color: multiplayerColors.accent, cursor: "pointer" },
  name: { minWidth: 0, maxWidth: em(260), ...ellipsis },
  hint: {
    display: "flex",
    alignItems: "center",
    gap: "0.3em",
    marginLeft: "auto",
    padding: "0.3em 0.5em",
    borderRadius: 4,
    background: `color-mix(in srgb, ${backgroundColor} 50%, transparent)`,
    fontSize: em(10),
    opacity: 0,
  },
  shownHint: { opacity: 1, transition: "opacity 0.2s" },
});

interface MultiplayerTerminalOverlayProps {
  session: SharedConnection;
  terminalApi: TerminalApi;
  colorScheme: ColorSchemeRecord;
}

/** Floats at the cursor of a shared terminal: who is typing, and how to get or hand over control. */
export function MultiplayerTerminalOverlay({
  session,
  terminalApi,
  colorScheme,
}: MultiplayerTerminalOverlayProps) {
  const { classes, cx } = useStyles();
  const layerId = useTerminalFloatingLayerId();
  // Set on the section below as the base from which the em sizes inside it are counted.
  const fontSize = useSelector((state: RootState) => terminalFontSizeSelector(state, terminalApi.id));
  const participants = useParticipants(session);
  const colors = useMultiplayerColors(getColorSchemeName(colorScheme));
  const overlay = useMultiplayerOverlayState(session, participants, terminalApi);
  const { controlOwner, requesters } = participants;
  const { type } = overlay;
  // This return has to stay below all the hooks, which React needs called in the same order on
  // each render. The owner can be missing when no participant in the session is marked as having
  // control, and the panel has nobody to name then.
  if (!controlOwner || type === "hidden") return null;

  // The two collapsed types share one layout, a bare button without rows. They differ in its
  // content: the owner's avatar while viewing, a spinner while a request is pending.
  const isCompact = type === "viewing-collapsed" || type === "requesting-control-collapsed";
  // The key remounts the floating element when it switches between compact and full, so nothing
  // kept for one layout carries over to the other. A change of font size or type within a layout
  // is passed as an update dependency instead. The `data-sharing-overlay` attribute is what the
  // hook's pointerdown listener searches for to tell a press inside the overlay from one outside,
  // so it must stay on the outermost section.
  return (
    <StickyCursorPointer
      key={String(isCompact)}
      open
      terminalElements={terminalApi}
      boundary={document.getElementById(layerId)}
      floatingPortalNodeId={layerId}
      color={colors["--multiplayer-accent-color"]}
      isPointerVisible={isCompact}
      pointerOffset={isCompact ? 0.5 : 0}
      updateDependencies={[fontSize, type]}
    >
      <section
        aria-label="Remote control"
        data-sharing-overlay
        style={{ ...colors, fontSize }}
        className={cx(
          classes.panel,
          isCompact && classes.compact,
          type === "participant-viewing-expanded" && classes.fixedWidth,
        )}
        // The keyboard stays in the terminal.
        onMouseDown={(event) => event.preventDefault()}
        onClickCapture={() => terminalApi.focus()}
      >
        {isCompact ? (
          <button
            type="button"
            tabIndex={-1}
            aria-label={
              type === "viewing-collapsed"
                ? `${controlOwner.username} has control`
                : "Requesting remote control"
            }
            className={classes.pointer}
            onClick={overlay.expand}
          >
            {type === "viewing-collapsed" ? (
              <ParticipantAvatar participant={controlOwner} size="fontAdaptive" />
            ) : (
              <CircularProgress size="1.7em" aria-hidden />
            )}
          </button>
        ) : (
          <Panel {...overlay} controlOwner={controlOwner} requesters={requesters} />
        )}
      </section>
    </StickyCursorPointer>
  );
}

/**
 * Built from the hook's return type so that its result can be spread in whole. `controlOwner` is
 * required here because the overlay has already returned when there is none.
 */
type PanelProps = ReturnType<typeof useMultiplayerOverlayState> & {
  controlOwner: UIParticipant;
  requesters: UIParticipant[];
};

/**
 * Created once, as they depend on no props. Their em sizes follow the font size of the icon cell
 * they are placed in.
 */
const sharingIcon = <SharingIcon width="1em" height="1em" />;
const dismissIcon = <CloseIcon width="0.7em" height="0.7em" />;

/**
 * Maps each expanded type to its rows. The rows must agree with `getRowAction` in the hook, which
 * decides from the same type and index what a choice does.
 */
function Panel({ type, activeIndex, setActiveIndex, chooseRow, controlOwner, requesters }: PanelProps) {
  const { classes } = useStyles();
  const avatarOf = (participant: UIParticipant) => (
    <span className={classes.avatar} aria-hidden>
      <ParticipantAvatar participant={participant} size="fontAdaptive" />
    </span>
  );
  // A lone choice is highlighted at all times and passes no index, since the action for these
  // types does not depend on one.
  const onlyChoice = { isActive: true, onChoose: () => chooseRow("Autocomplete") };
  const listed = (index: number) => ({
    isActive: index === activeIndex,
    // The index is passed along instead of relying on the highlight, so a click acts on the row it
    // hits even if no mouse move came before it.
    onChoose: () => chooseRow("Autocomplete", index),
    onHover: () => setActiveIndex(index),
  });

  switch (type) {
    case "start-typing-expanded":
      return <Row icon={sharingIcon}>You've got remote control. Start typing.</Row>;
    case "requesting-control-expanded":
      return (
        <>
          <Row icon={<CircularProgress size="0.9em" aria-hidden />}>Requesting remote control...</Row>
          <Choice icon={dismissIcon} text="Cancel request" {...onlyChoice} />
        </>
      );
    // Requests take the indexes from 0 and "Reject all" takes the one after them. With two
    // requesters the rows are 0, 1 and 2, and the hook finds no requester at 2, which it reads as
    // a rejection.
    case "control-requested-by-participants":
      return (
        <>
          <Row icon={sharingIcon}>Remote control requests</Row>
          {requesters.map((each, index) => (
            <Choice
              key={each.participantId}
              icon={avatarOf(each)}
              text={<NameWithAddress participant={each} />}
              {...listed(index)}
            />
          ))}
          <Choice icon={dismissIcon} text="Reject all" {...listed(requesters.length)} />
        </>
      );
    // Of the types that `getOverlayType` can yield, the two expanded viewing ones end up here.
    // They differ in the offer: the host takes control back at once, a participant has to ask.
    default:
      return (
        <>
          <Row icon={avatarOf(controlOwner)}>
            <span className={classes.name}>{controlOwner.username}</span> typing...
          </Row>
          <Choice
            icon={sharingIcon}
            text={type === "host-viewing-expanded" ? "Take back remote control" : "Request remote control"}
            {...onlyChoice}
          />
        </>
      );
  }
}

function Row({ icon, children }: { icon: ReactNode; children: ReactNode }) {
  const { classes } = useStyles();
  return (
    <div className={classes.row}>
      <span className={classes.icon}>{icon}</span>
      {children}
    </div>
  );
}

interface ChoiceProps {
  icon: ReactNode;
  text: ReactNode;
  isActive: boolean;
  onChoose(): void;
  /**
   * Left out for a lone choice, where there is no highlight to move.
   */
  onHover?(): void;
}

/** A row that a click, or Shift+Enter while it is highlighted, carries out. */
function Choice({ icon, text, isActive, onChoose, onHover }: ChoiceProps) {
  const { classes, cx } = useStyles();
  // The key hint is rendered in inactive rows too, only transparent, so the row widths stay put as
  // the highlight moves.
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-current={isActive}
      className={cx(classes.row, isActive && classes.active)}
      // Not on entering: a list that opens under a resting pointer must keep its first row.
      onMouseMove={onHover}
      onClick={(event) => {
        // Keeps the click from handlers further up. The section still gives the terminal focus,
        // because its handler runs in the capture phase, before this one.
        event.stopPropagation();
        onChoose();
      }}
    >
      <span className={classes.icon}>{icon}</span>
      <span className={classes.name}>{text}</span>
      <span aria-hidden className={cx(classes.hint, isActive && classes.shownHint)}>
        Shift + <EnterKeyIcon width="1em" height="1em" />
      </span>
    </button>
  );
}
