import { useSelector } from "react-redux";
import { shouldShowBroadcastPromptSelector } from "#shared/state/ui.ts";
import { ShortcutTooltipTitle } from "../../base/shortcuts/key-caps.tsx";
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { TabControl } from "../tab-control.tsx";
import { BroadcastIcon } from "../tab-icons.ts";

const useStyles = defineStyles()({
  prompt: { padding: "0 6px" },
  on: {
    background: themeColors.foregroundColor,
    color: themeColors.backgroundColor,
    "&:hover": { background: themeColors.foregroundColor },
  },
});

interface BroadcastButtonProps {
  isOn: boolean;
  onBroadcastClick: () => void;
  /** It is in the toolbar of a focus view. */
  workspaceControl?: boolean;
}

export function BroadcastButton({ isOn, onBroadcastClick, workspaceControl }: BroadcastButtonProps) {
  const { classes, cx } = useStyles();
  const showsPrompt = useSelector(shouldShowBroadcastPromptSelector) && !workspaceControl;
  return (
    <TabControl
      label="Broadcast"
      isPressed={isOn}
      tooltip={<ShortcutTooltipTitle title="Broadcast input" actionName="toggleSplitViewBroadcastMode" />}
      tooltipPlacement={workspaceControl ? "right" : "left"}
      className={cx(showsPrompt && classes.prompt, isOn && classes.on)}
      onClick={onBroadcastClick}
    >
      <BroadcastIcon />
      {showsPrompt && "Broadcast"}
    </TabControl>
  );
}
