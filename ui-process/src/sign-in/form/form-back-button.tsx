import { BackButton } from "../../kit/buttons/back-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";

const useStyles = defineStyles()({ button: { position: "absolute", top: 15, left: 15, zIndex: 1 } });

/** In the upper left corner of the form; only an arrow when it has no label. */
export function FormBackButton({ label, onClick }: { label?: string; onClick(): void }) {
  return (
    <BackButton hasLabel={Boolean(label)} className={useStyles().classes.button} onClick={() => onClick()}>
      {label}
    </BackButton>
  );
}
