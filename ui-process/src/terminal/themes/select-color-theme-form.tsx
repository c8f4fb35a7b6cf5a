import { defineStyles } from "../../kit/define-styles.ts";
import { Form, FormBackButton, FormHeader, HeaderTitle } from "../../kit/forms/form.tsx";
import { ThemeTable } from "./theme-table.tsx";

const useStyles = defineStyles()({
  content: { flex: 1, minHeight: 0, padding: 10, overflowY: "auto" },
  card: { padding: 10, borderRadius: "var(--corner-radius-medium)", background: "var(--card-a)" },
});

interface SelectColorThemeFormProps {
  /** The key of the scheme that is in use. */
  scheme?: string | null;
  onSubmit: (schemeName: string) => void;
  onClose: () => void;
  source?: string;
}

/** Slides in from the right when a host or group gets a scheme of its own. */
export function SelectColorThemeForm({ scheme, onSubmit, onClose, source }: SelectColorThemeFormProps) {
  const { classes } = useStyles();
  return (
    <Form onEsc={onClose}>
      <FormHeader
        left={
          <>
            <FormBackButton onClick={onClose} />
            <HeaderTitle title="Select Color Theme" />
          </>
        }
      />
      <div className={classes.content}>
        <div className={classes.card}>
          <ThemeTable isCompact selectedScheme={scheme} onChangeScheme={onSubmit} source={source} />
        </div>
      </div>
    </Form>
  );
}
