/*
 * Draws the centred button that ends a list of security keys; it keeps no state and leaves what a
 * press does to the `onClick` of the caller.
 */
import { defineStyles, InlineButton, PlusIcon } from "../../kit/index.ts";

const useStyles = defineStyles()({
  frame: { display: "flex", alignItems: "center", justifyContent: "center", height: 32, fontSize: 14 },
  label: { display: "flex", alignItems: "center", gap: 8, fontWeight: 500 },
});

export function AddFIDO2KeyButton({ onClick }: { onClick: () => void }) {
  const { classes } = useStyles();
  return (
    <div className={classes.frame}>
      <InlineButton color="accent" onClick={onClick}>
        <span className={classes.label}>
          <PlusIcon />
          Add FIDO2 Key
        </span>
      </InlineButton>
    </div>
  );
}
