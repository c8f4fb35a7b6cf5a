import { mdiArrowCollapseRight } from "@mdi/js";
import type { ReactNode } from "react";
import { NOTICES_ANCHOR } from "../../base/snacks/snack.tsx";
import {
  type ButtonProps,
  createPathIcon,
  defineStyles,
  FormCard,
  IconButton,
  Typography,
  VellmarEntityIcon,
} from "../../kit/index.ts";

const CollapseIcon = createPathIcon("CollapseIcon", mdiArrowCollapseRight);

const useStyles = defineStyles()({
  footer: {
    display: "flex",
    flexShrink: 0,
    gap: 10,
    padding: 10,
    borderTop: "1px solid var(--border-light)",
    background: "var(--card-a)",
    anchorName: NOTICES_ANCHOR,
    "& > *": { flex: 1 },
  },
  iconRow: { display: "flex", alignItems: "flex-start", gap: 10 },
  icon: { "&&": { width: 36, height: 36 } },
});

export function FormCloseButton(props: ButtonProps) {
  return (
    <IconButton size="small" aria-label="close-form" {...props}>
      <CollapseIcon />
    </IconButton>
  );
}

/** The bar for the action buttons at the bottom of a form. */
export function FormFooter({ children }: { children: ReactNode }) {
  return <div className={useStyles().classes.footer}>{children}</div>;
}

/** A card of fields under a heading. */
export function FormSection({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <FormCard>
      {title && (
        <Typography component="h3" bold color="primary">
          {title}
        </Typography>
      )}
      {children}
    </FormCard>
  );
}

/** A record's main field, with the record's icon beside it. */
export function FormIconRow({ icon, children }: { icon: string; children: ReactNode }) {
  const { classes } = useStyles();
  return (
    <div className={classes.iconRow}>
      <VellmarEntityIcon icon={icon} className={classes.icon} />
      {children}
    </div>
  );
}
