import { generateEntityLocalPath, openInternalForm } from "../../forms/index.ts";

/** The action that opens "Add targets" or "Select targets" over the snippet's form of the Snippets screen. */
export const openTargetsRoute = (formRoute: "saveTargets" | "selectTargets") =>
  openInternalForm({
    page: "snippet",
    formRoute,
    formId: crypto.randomUUID(),
    entityLocalPath: generateEntityLocalPath(undefined, "snippet"),
  });
