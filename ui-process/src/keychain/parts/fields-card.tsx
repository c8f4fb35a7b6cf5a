import type { ReactNode } from "react";
import { defineStyles, FormCard } from "../../kit/index.ts";

const useStyles = defineStyles()({
  card: { "&&& > * + *": { marginTop: 15 }, "&&& > .MuiCollapse-hidden": { marginTop: 0 } },
});

/** A card whose fields carry their labels on their frames, which need more room between them. */
export function FieldsCard({ children }: { children: ReactNode }) {
  return <FormCard className={useStyles().classes.card}>{children}</FormCard>;
}
