/*
 * Warns a new user that resetting the password erases the vaults, beside a badge with the name of
 * a cipher.
 */
import { mdiShieldKeyOutline } from "@mdi/js";
import { defineStyles } from "../../kit/define-styles.ts";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { ENCRYPTION_PASSWORD_DISPLAY } from "../encryption-password.ts";

const PasswordIcon = createPathIcon("PasswordIcon", mdiShieldKeyOutline, 20);

/**
 * `flexShrink: 0` keeps the icon at its full size when the text beside it wraps.
 */
const useStyles = defineStyles()({
  note: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    padding: "10px 15px",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--surface-additional-light)",
    color: "var(--text-secondary)",
    "& > svg": { flexShrink: 0 },
  },
  badge: {
    padding: "1px 6px",
    borderRadius: "var(--corner-radius-small)",
    background: "var(--universal-positive-light)",
    color: "var(--universal-positive)",
    fontSize: 11,
    fontWeight: 700,
  },
});

export function EncryptionPasswordNote() {
  const { classes } = useStyles();
  // The password's name comes from the shared constant, which `EmailForm` also capitalizes for its
  // field label, so both change together. The badge is fixed text and isn't read from any
  // encryption setting.
  return (
    <div className={classes.note}>
      <PasswordIcon />
      <Typography variant="body2" flex>
        Resetting the {ENCRYPTION_PASSWORD_DISPLAY} erases all your vaults. Save it in a safe place.
      </Typography>
      <span className={classes.badge}>XSalsa20</span>
    </div>
  );
}
