import "../stylesheet.css";
import "../../app/window/window.css";
import { createRoot } from "react-dom/client";
import { allowAllToggles } from "#shared/feature-toggles.ts";
import { Overview } from "./overview.tsx";
import { PageWindow } from "./page-window.tsx";
import { Sections } from "./sections.tsx";

// Without a theme in its address the page shows itself twice, light and dark side by side.
const address = new URL(location.href);
const theme = address.searchParams.get("theme");
const section = address.searchParams.get("section");

document.body.classList.add("linux");
document.body.classList.toggle("vellmar-dark-theme", theme === "dark");

allowAllToggles();
createRoot(document.querySelector("#root")!).render(
  <PageWindow>{theme ? <Sections only={section} /> : <Overview />}</PageWindow>,
);
