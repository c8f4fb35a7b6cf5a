/*
 * Renders the vault tab and the SFTP tab, both as StaticTab, and opens their paths through the
 * navigation state. What the vault tab carries depends on the user: signed out it shows a cloud
 * and its click may offer sync, signed in it shows a count of selected vaults and a picker. The
 * picker keeps its open state to itself, so that state is lost when it unmounts.
 */
import { mdiCloudUploadOutline } from "@mdi/js";
import useMediaQuery from "@mui/material/useMediaQuery";
import { useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import {
  currentPathSelector,
  getVaultTabOnScreen,
  isPotentialHomePath,
  openTab,
  SFTP_TAB_ID,
} from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isUserUnauthorizedSelector } from "#shared/state/user.ts";
import { vaultTabLabelSelector } from "#shared/state/vaults.ts";
import { loadOnFirstUse } from "../../base/window/load-on-first-use.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import { useFreeFeatureGate } from "../../sign-in/create-account/use-free-feature-gate.ts";
import { VaultsIcon } from "../navigation/navigation-icons.tsx";
import { sftpScreen } from "../navigation/screens.tsx";
import { StaticTab } from "./static-tab.tsx";

const CloudIcon = createPathIcon("CloudIcon", mdiCloudUploadOutline, 13);

const VaultFilterDropdown = loadOnFirstUse(
  async () => (await import("../../vaults/filter/vault-filter-dropdown.tsx")).VaultFilterDropdown,
);

const useStyles = defineStyles()({ count: { opacity: 0.6 } });

/** The two tabs that every window has. */
export function VaultAndSftpTabs() {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const currentPath = useSelector(currentPathSelector);
  const homePath = useSelector((state: RootState) => state.navigation.homePath);
  const isSignedOut = useSelector(isUserUnauthorizedSelector);
  const { label, selectedCount } = useSelector(vaultTabLabelSelector);
  // With noSsr the first render already has the real answer, so a narrow window does not start
  // with wide tabs and then switch.
  const isCompact = useMediaQuery("(max-width: 900px)", { noSsr: true });
  const offerSync = useFreeFeatureGate("backUpAndSync");
  // The tab counts as selected for any path that passes this test, while a click on it opens
  // homePath.
  const isVaultShown = isPotentialHomePath(currentPath);

  const openVaults = () => {
    // The offer is made only to a signed-out user who clicks the vault tab while it is already
    // shown; from another tab the first click just goes there. There is no return here, so the tab
    // is opened in both cases.
    if (isSignedOut && isVaultShown) {
      dispatch(analytics("backUpAndSyncButtonPressed", { backUpButtonLocation: "Vault Picker" }));
      void offerSync({ from: "BackUpAndSync" });
    }
    dispatch(
      analytics("vaultTabOpened", { vaultTabOpenedVia: "Button", onScreen: getVaultTabOnScreen(homePath) }),
    );
    dispatch(openTab(homePath));
  };
  const openSftp = () => {
    dispatch(analytics("sftpScreenOpened", { sftpsource: "Tab", sftptabOpenedVia: "Button" }));
    dispatch(openTab(SFTP_TAB_ID));
  };
  // A count appears from two upwards: 3 gives "3", while 1 or a value that is not a number gives
  // false, which React renders as nothing.
  const count = typeof selectedCount === "number" && selectedCount > 1 && (
    <span className={classes.count}>{selectedCount}</span>
  );

  return (
    <>
      <StaticTab
        tabId={homePath}
        title={label}
        icon={VaultsIcon}
        isSelected={isVaultShown}
        isCompact={isCompact}
        shortcutIndex={1}
        titleSuffix={isVaultShown && (isSignedOut ? <CloudIcon /> : count)}
        endAdornment={!isSignedOut && <VaultPicker />}
        onClick={openVaults}
      />
      <StaticTab
        tabId={SFTP_TAB_ID}
        title={sftpScreen.title}
        icon={sftpScreen.icon}
        isSelected={currentPath === SFTP_TAB_ID}
        isCompact={isCompact}
        shortcutIndex={2}
        onClick={openSftp}
      />
    </>
  );
}

/** It goes, and so closes, when the tab is left or the user signs out. */
function VaultPicker() {
  const dispatch = useDispatch();
  const [isOpen, setOpen] = useState(false);
  const change = (opens: boolean) => {
    // Only the step from closed to open is recorded. A repeated request to open, or a close,
    // changes the state without an event.
    if (opens && !isOpen) dispatch(analytics("vaultFilterButtonPressed"));
    setOpen(opens);
  };
  return <VaultFilterDropdown open={isOpen} onOpenChange={change} />;
}
