import { useEffect, useState } from "react";
import { windowClipboard } from "../../base/desktop/clipboard.ts";
import { Button, defineStyles, FormInputField, type InputFieldProps } from "../../kit/index.ts";

const COPIED_MS = 2000;

const useStyles = defineStyles<void, "copy">()((_theme, _parameters, classes) => ({
  field: {
    position: "relative",
    [`&:hover .${classes.copy}, & .${classes.copy}:focus-visible`]: { opacity: 1 },
    "&& textarea": {
      fontFamily: "Source Code Pro, monospace",
      // A key file has lines of 70 characters, which then take exactly two rows.
      fontSize: 11,
      lineHeight: "16px",
      lineBreak: "anywhere",
    },
    // The text's padding would count towards the rows by which the field grows.
    "&&& .MuiInputBase-multiline": { padding: "10px 6px 10px 12px" },
    "&&& .MuiInputBase-multiline .MuiInputBase-input": { padding: 0 },
  },
  copy: { "&&": { position: "absolute" }, right: 8, bottom: 8, opacity: 0, transition: "opacity 0.1s" },
}));

interface KeyTextFieldProps extends InputFieldProps {
  showCopyButton?: boolean;
  onCopy?: () => void;
}

/** A field of fixed-width text that grows with it, for keys and scripts. Its copy button works even when disabled. */
export function KeyTextField({ showCopyButton, onCopy, ...fieldProps }: KeyTextFieldProps) {
  const { classes } = useStyles();
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = async () => {
    await windowClipboard.writeText(String(fieldProps.value));
    onCopy?.();
    setCopied(true);
  };
  return (
    <div className={classes.field}>
      <FormInputField multiline maxRows={14} spellCheck={false} {...fieldProps} />
      {showCopyButton && (
        <Button size="small" className={classes.copy} disabled={isCopied} onClick={copy}>
          {isCopied ? "Copied" : "Copy"}
        </Button>
      )}
    </div>
  );
}
