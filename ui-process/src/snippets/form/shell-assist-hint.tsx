/*
 * Renders a short notice about script generation above the snippet's fields, with a button that
 * dismisses it. Whether it shows is kept in the store and not in the component, so a dismissal
 * holds for other forms as well.
 */
import { useDispatch, useSelector } from "react-redux";
import { hideShellAssistHint, showShellAssistHintSelector } from "#shared/state/ui.ts";
import { FormSection } from "../../forms/index.ts";
import { Button, defineStyles, Typography } from "../../kit/index.ts";
import { AiIcon } from "../snippet-icons.ts";

const useStyles = defineStyles()({ icon: { color: "var(--text-accent)", verticalAlign: "-2px" } });

/** Explains the button that generates a script, until the user has read it. */
export function ShellAssistHint() {
  const dispatch = useDispatch();
  // One element serves all three places in the text. The style hook runs here, ahead of the early
  // return, because React needs the same hooks in the same order on each render.
  const icon = <AiIcon className={useStyles().classes.icon} />;
  if (!useSelector(showShellAssistHintSelector)) return null;
  return (
    <FormSection>
      <Typography bold color="primary">
        {icon} Vellmar can write the code for you!
      </Typography>
      <Typography color="secondary" fontSize={12}>
        Just write the desired action in the Action Description field, press {icon} icon and Vellmar will
        generate the matching script
      </Typography>
      <Typography color="secondary" fontSize={12}>
        Please note that action descriptions may be monitored when the {icon} icon is clicked.
      </Typography>
      <Button fullWidth size="medium" onClick={() => dispatch(hideShellAssistHint())}>
        Ok, got it
      </Button>
    </FormSection>
  );
}
