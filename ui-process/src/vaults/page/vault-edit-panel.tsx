/*
 * Slides in the panel beside the vault list and chooses its content: the form, the deletion
 * prompt, or the outcome of a save or a deletion. It gets its data and handlers from the `page`
 * controller, where the state of `flow` selects the title and the screen, and `sliderOpen` drives
 * the slide and the focus. Closing has two steps: the close button, Escape or a press outside
 * calls `handleCloseStart`, and the slider calls `handleCloseEnd` when its animation is over.
 */
import { useEffect, useRef } from "react";
import { useSelector } from "react-redux";
import { hasOpenedDialogsSelector } from "#shared/state/dialogs.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isNewVaultWithMembers } from "#shared/vaults/vault-record.ts";
import { windowId } from "../../base/window/window-identity.ts";
import {
  CloseButton,
  defineStyles,
  FormHeader,
  HeaderTitle,
  IconButton,
  Menu,
  MenuItem,
  MoreIcon,
  RelativeSlider,
  TrashIcon,
  useWindowEventListener,
} from "../../kit/index.ts";
import { VaultForm } from "./form/vault-form.tsx";
import { MEMBER_SUGGESTIONS_ID } from "./form/vault-members-picker.tsx";
import { canDeleteVault } from "./use-vault-lifecycle.ts";
import type { VaultsController } from "./use-vaults-list.ts";
import { DeleteVaultScreen, VaultErrorScreen, VaultResultScreen } from "./vault-flow-screens.tsx";

/**
 * The doubled `&&` raises the specificity, so that the error colour wins over the menu item's own.
 */
const useStyles = defineStyles()({
  slider: { boxShadow: "-1px 0 0 var(--border-light)" },
  panel: { display: "flex", flexDirection: "column", height: "100%", outline: "none" },
  header: { minHeight: "var(--header-height)", padding: "4px 10px" },
  destructive: { "&&, && svg": { color: "var(--text-error)" } },
});

/** The panel beside the list, with the open vault's form or the screen of a save or a deletion. */
export function VaultEditPanel({ page }: { page: VaultsController }) {
  const { classes } = useStyles();
  const { vault, flow, sliderOpen } = page;
  const panel = useRef<HTMLElement>(null);
  const markAsInside = useCloseRequests(page);

  // Matches the nested states as well, so the title stays and the extra actions stay hidden from
  // the prompt through to the result or error.
  const isDeleting = flow.state.matches("deleting");
  const title = isDeleting
    ? "Delete this vault"
    : isNewVaultWithMembers(vault)
      ? "New vault"
      : "Vault details";

  // The keyboard follows the user into the panel, and back to the card that opened it.
  const opener = useRef<HTMLElement>(null);
  // Runs when the panel opens or closes and when another vault is shown in it. On closing, the
  // focus goes back only if it was in the panel or had fallen to the body; if the user has already
  // moved on to another control, it is left there.
  useEffect(() => {
    const focused = document.activeElement as HTMLElement | null;
    const isInside = panel.current?.contains(focused);
    if (!sliderOpen) return void ((isInside || focused === document.body) && opener.current?.focus());
    // If the vault changes while the focus is inside, the element that first opened the panel is
    // kept.
    if (!isInside) opener.current = focused;
    // Screens without the name field focus the panel itself, which is why it has a `tabIndex`.
    // Without `preventScroll` the browser could scroll the page towards a panel that is still
    // sliding in.
    (page.vaultNameInputRef.current ?? panel.current)?.focus({ preventScroll: true });
  }, [sliderOpen, vault?.id]);

  const extraActions = (
    <Menu
      position="right"
      toggler={
        <IconButton size="medium" aria-label="Extra actions" disabled={flow.isPending}>
          <MoreIcon />
        </IconButton>
      }
    >
      {({ closeMenu }) => (
        <MenuItem
          icon={<TrashIcon />}
          className={classes.destructive}
          onClick={() => {
            closeMenu();
            // The flow takes DELETE only in its idle state, so an error or success screen has to
            // be left first.
            if (!flow.state.matches("idle")) flow.send({ type: "RESET" });
            flow.send({ type: "DELETE" });
          }}
        >
          Delete vault
        </MenuItem>
      )}
    </Menu>
  );
  const buttons = (
    <>
      {canDeleteVault(vault) && !isDeleting && extraActions}
      <CloseButton disabled={flow.isPending} onClick={page.handleCloseStart} />
    </>
  );
  return (
    <RelativeSlider
      isOpened={sliderOpen}
      className={classes.slider}
      onCloseAnimationEnd={page.handleCloseEnd}
    >
      {vault && (
        <aside
          ref={panel}
          aria-label={title}
          tabIndex={-1}
          className={classes.panel}
          onPointerDown={markAsInside}
        >
          <FormHeader
            showBorder
            className={classes.header}
            left={<HeaderTitle title={title} />}
            right={buttons}
          />
          <PanelContent page={page} />
        </aside>
      )}
    </RelativeSlider>
  );
}

function PanelContent({ page }: { page: VaultsController }) {
  const { vault, draft, flow } = page;
  const { state } = flow;
  if (!vault || !draft || state.matches("closeTransition")) return null;
  // The error check must come before the one for "deleting", which also matches a failed deletion
  // and would show the prompt again.
  if (state.hasTag("errorNotification")) return <VaultErrorScreen flow={flow} />;
  if (state.matches({ saving: "createSuccess" })) return <VaultResultScreen result="created" />;
  if (state.matches({ deleting: "success" })) return <VaultResultScreen result="deleted" />;
  if (state.matches("deleting")) return <DeleteVaultScreen vault={vault} flow={flow} />;
  // A running save and a finished update end up here, so the form stays in view for them. The key
  // gives each vault a fresh form, so no local state is carried from one to the next.
  return <VaultForm key={draft.id} page={page} draft={draft} />;
}

/**
 * Escape and a press outside ask the page to close the panel. Returns the handler for presses inside, which in React
 * include those in the panel's menus.
 */
function useCloseRequests({ sliderOpen, handleCloseStart }: VaultsController) {
  const hasDialog = useSelector((state: RootState) => hasOpenedDialogsSelector(state, windowId()));
  const pressInside = useRef<Event>(null);
  // Made anew on each render, and passed to both listeners as their dependency, so they see the
  // current `sliderOpen` and `hasDialog`.
  const requestClose = () => void (sliderOpen && !hasDialog && handleCloseStart());
  const takeEscape = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !sliderOpen) return;
    // Otherwise the key would close the window, too.
    event.preventDefault();
    requestClose();
  };
  useWindowEventListener(takeEscape, [requestClose], "keydown");
  useWindowEventListener(
    (event) => {
      // A press on a vault card switches the panel to that vault, so it mustn't close it first. A
      // press while the member suggestions are open is left to them.
      const opensAnother = (event.target as Element).closest("[data-opens-vault]");
      if (event === pressInside.current || opensAnother || document.getElementById(MEMBER_SUGGESTIONS_ID))
        return;
      requestClose();
    },
    [requestClose],
    "pointerdown",
  );
  // React runs this before the event reaches the window, so the listener there can recognise a
  // press inside by comparing the event objects. A check by DOM position would miss menus drawn
  // outside the panel's element.
  return ({ nativeEvent }: { nativeEvent: Event }) => {
    pressInside.current = nativeEvent;
  };
}
