import "../kit/stylesheet.css";
import { useEffect } from "react";
import { createRoot } from "react-dom/client";
import { StyleProvider } from "../kit/style-provider.tsx";
import { ShellParts } from "../shell-parts/shell-parts.tsx";
import { shell } from "../window/shell.ts";

// This page holds no copy of the state, which would name the theme.
const isDark = matchMedia("(prefers-color-scheme: dark)").matches;
document.body.classList.toggle("vellmar-dark-theme", isDark);

function DialogWindow() {
  useEffect(() => void shell.ready(), []);
  return <ShellParts />;
}

createRoot(document.querySelector("#root")!).render(
  <StyleProvider>
    <DialogWindow />
  </StyleProvider>,
);
