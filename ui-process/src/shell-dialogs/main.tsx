import "../kit/stylesheet.css";
import { drawShellParts } from "../shell-parts/shell-parts.tsx";
import { shell } from "../window/shell.ts";

// This page holds no copy of the state, which would name the theme.
const isDark = matchMedia("(prefers-color-scheme: dark)").matches;
document.body.classList.toggle("vellmar-dark-theme", isDark);

drawShellParts();
void shell.ready();
