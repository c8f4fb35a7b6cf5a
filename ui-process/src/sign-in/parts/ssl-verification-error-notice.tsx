import { redirectToSupportPage } from "../../base/desktop/external-links.ts";
import { InlineButton } from "../../kit/buttons/inline-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { ErrorMessage, FormWarning } from "../../kit/forms/helper-text.tsx";

const useStyles = defineStyles()({ notice: { textAlign: "left" }, line: { display: "block" } });

/** Shown when the cloud service has presented a certificate that can't be verified. */
export function SSLVerificationErrorNotice({ skipInternalMargin }: { skipInternalMargin?: boolean }) {
  const { classes } = useStyles();
  return (
    <ErrorMessage className={classes.notice}>
      <FormWarning disableMargin={skipInternalMargin}>
        <span className={classes.line}>We could not verify the SSL certificate.</span>
        <span className={classes.line}>We don't allow untrusted connections to keep your data safe.</span>
        <InlineButton color="accent" onClick={redirectToSupportPage}>
          Contact support.
        </InlineButton>
      </FormWarning>
    </ErrorMessage>
  );
}
