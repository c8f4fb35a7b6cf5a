/*
 * Provides two small buttons: one copies a text and briefly confirms it, the other hides a single
 * action behind a menu. The callers supply the labels, the text and the callbacks.
 */
import { useCopyStatus } from "../../account/use-copy-status.ts";
import { windowClipboard } from "../../base/desktop/clipboard.ts";
import { CheckIcon, CopyIcon, IconButton, Menu, MenuItem, MoreIcon, Typography } from "../../kit/index.ts";

interface CopyButtonProps {
  label: string;
  text: string;
  className?: string;
  onCopy?: () => void;
}

export function CopyButton({ label, text, className, onCopy }: CopyButtonProps) {
  const [status, showCopied] = useCopyStatus({ loadingMs: 0, successMs: 1500 });
  // `onCopy` runs before the write, so it reports the attempt. The tick comes after the write and
  // is skipped if that rejects; it lasts 1500 ms.
  const copy = async () => {
    onCopy?.();
    await windowClipboard.writeText(text);
    showCopied();
  };
  return (
    <IconButton size="medium" aria-label={label} title={label} className={className} onClick={copy}>
      {status === "success" ? <CheckIcon /> : <CopyIcon />}
    </IconButton>
  );
}

interface RemovalMenuProps {
  label: string;
  /** The text of the menu's one entry. */
  entry: string;
  size: "small" | "medium";
  progress?: boolean;
  onChoose: () => void;
}

/** Keeps something that cannot be undone one click further away. */
export function RemovalMenu({ label, entry, onChoose, ...buttonProps }: RemovalMenuProps) {
  // The rest props carry `size` and `progress` to the icon button, so a running removal shows on
  // the toggler.
  const toggler = (
    <IconButton aria-label={label} {...buttonProps}>
      <MoreIcon />
    </IconButton>
  );
  return (
    <Menu toggler={toggler} position="right">
      {({ closeMenu }) => (
        <MenuItem
          onClick={() => {
            // Closing comes first, so the menu is already dismissed when the action starts.
            closeMenu();
            onChoose();
          }}
        >
          <Typography color="error">{entry}</Typography>
        </MenuItem>
      )}
    </Menu>
  );
}
