import "../stylesheet.css";
import { createRoot } from "react-dom/client";
import { StyleProvider } from "../style-provider.tsx";
import { Overview } from "./overview.tsx";
import { Sections } from "./sections.tsx";

// Without a theme in its address the page shows itself twice, light and dark side by side.
const address = new URL(location.href);
const theme = address.searchParams.get("theme");
const section = address.searchParams.get("section");

document.body.classList.add("linux");
document.body.classList.toggle("vellmar-dark-theme", theme === "dark");

createRoot(document.querySelector("#root")!).render(
  <StyleProvider>{theme ? <Sections only={section} /> : <Overview />}</StyleProvider>,
);
