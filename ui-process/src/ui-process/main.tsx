import { createRoot } from "react-dom/client";
import { createStoreForUi } from "../window/create-store-for-ui.ts";
import { reportWindowToShell, shell } from "../window/report-to-shell.ts";

createStoreForUi();
reportWindowToShell();
createRoot(document.getElementById("root")!).render(<h1>Vellmar</h1>);
void shell.ready();
