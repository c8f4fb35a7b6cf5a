/*
 * Shows the targets of a snippet in one of three ways. Hosts that are found for its references are
 * listed under a header with an Edit button, which a disabled section lacks. Without hosts there
 * is an offer to add some, or nothing at all if the section is disabled. Both buttons call the
 * same `onEdit`.
 */
import { useSelector } from "react-redux";
import { HostPresenter } from "#shared/records/presenters.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import { hostsByHostReferencesSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { FormSection, RemovalRows } from "../../forms/index.ts";
import { Button, defineStyles, Typography } from "../../kit/index.ts";

interface SnippetTargetsSectionProps {
  targetHosts: Snippet["targetHosts"];
  isDisabled: boolean;
  onEdit: () => void;
}

const useStyles = defineStyles()({
  header: { display: "flex", alignItems: "center", justifyContent: "space-between" },
});

/** The hosts that a snippet runs on, or the offer to choose some. */
export function SnippetTargetsSection({ targetHosts, isDisabled, onEdit }: SnippetTargetsSectionProps) {
  const { classes } = useStyles();
  // The choice below depends on the hosts that the store yields, not on the number of references,
  // so references that yield none lead to the offer.
  const hosts = useSelector((state: RootState) => hostsByHostReferencesSelector(state, targetHosts));
  if (hosts.length > 0) {
    return (
      <FormSection>
        <div className={classes.header}>
          <Typography component="h3" bold color="primary">
            Targets
          </Typography>
          {!isDisabled && (
            <Button size="small" color="accent" variant="ghost" onClick={onEdit}>
              Edit
            </Button>
          )}
        </div>
        <RemovalRows records={hosts} presenter={HostPresenter} />
      </FormSection>
    );
  }
  // Without hosts the section holds nothing but the offer, which is of no use where nothing may be
  // edited.
  if (isDisabled) return null;
  return (
    <FormSection title="Targets for execution">
      <Typography color="secondary" fontSize={12}>
        Automate work with snippets. Add target hosts and automatically run the snippet on them in one click!
      </Typography>
      <Button fullWidth color="accent" variant="ghost" onClick={onEdit}>
        Add targets
      </Button>
    </FormSection>
  );
}
