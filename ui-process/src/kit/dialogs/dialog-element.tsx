import { type ComponentProps, createContext, useId } from "react";

/** The id that the title of the surrounding dialog takes, so that a screen reader names the dialog by it. */
export const DialogTitleId = createContext<string | undefined>(undefined);

/** The element that a screen reader knows as a dialog. Without a label it is named by the title inside it. */
export function DialogElement({ "aria-label": label, ...props }: ComponentProps<"div">) {
  const titleId = useId();
  return (
    <DialogTitleId value={titleId}>
      <div
        role="dialog"
        aria-label={label}
        aria-labelledby={label ? undefined : titleId}
        tabIndex={-1}
        {...props}
      />
    </DialogTitleId>
  );
}
