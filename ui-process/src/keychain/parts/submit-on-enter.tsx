import type { ReactNode } from "react";
import { defineStyles } from "../../kit/index.ts";

const useStyles = defineStyles()({ fields: { display: "flex", flexDirection: "column", gap: 20 } });

/** Cards whose fields submit on Enter. It is no form element, since it also appears inside a host's form. */
export function SubmitOnEnter({ onSubmit, children }: { onSubmit: () => void; children: ReactNode }) {
  const onKeyDown = (event: React.KeyboardEvent) => {
    if (event.key !== "Enter" || event.nativeEvent.isComposing || !(event.target instanceof HTMLInputElement))
      return;
    event.preventDefault();
    onSubmit();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only handles keys that bubble up from its fields
    <div className={useStyles().classes.fields} onKeyDown={onKeyDown}>
      {children}
    </div>
  );
}
