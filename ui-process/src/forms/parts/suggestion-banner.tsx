import { mdiLightbulbOnOutline } from "@mdi/js";
import { useState } from "react";
import { Collapse, createPathIcon, Hint, InlineButton } from "../../kit/index.ts";

const IdeaIcon = createPathIcon("IdeaIcon", mdiLightbulbOnOutline);

/** A banner that is due this soon after its form opened is simply there. */
const UNANIMATED_MS = 1000;

interface SuggestionBannerProps {
  open: boolean;
  /** How many records share the value, the edited one included. */
  count: number;
  /** What they share: "credentials", "this port". */
  subject: string;
  advice: string;
  action: string;
  onAccept: () => void;
  onClose: () => void;
  onShown: () => void;
}

/** Offers to keep in one place what several hosts repeat. */
export function SuggestionBanner({
  open,
  count,
  subject,
  advice,
  action,
  ...handlers
}: SuggestionBannerProps) {
  const [mountedAt] = useState(() => performance.now());
  // The title keeps its number while the banner collapses.
  const [shownCount, setShownCount] = useState(count);
  if (count > 1 && count !== shownCount) setShownCount(count);
  const body = (
    <>
      {advice}
      <br />
      <InlineButton color="accent" onClick={handlers.onAccept}>
        {action}
      </InlineButton>
    </>
  );
  return (
    <Collapse
      in={open}
      // While it collapses, the focus must not come back to its button.
      inert={!open}
      appear
      unmountOnExit
      timeout={performance.now() - mountedAt < UNANIMATED_MS ? 0 : "auto"}
      onEntered={handlers.onShown}
    >
      <Hint
        color="general"
        size="small"
        icon={IdeaIcon}
        title={`${shownCount} hosts reuse ${subject}.`}
        body={body}
        onClose={handlers.onClose}
      />
    </Collapse>
  );
}
