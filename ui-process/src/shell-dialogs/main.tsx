/*
 * Draws the shell's parts, then tells the shell that it is ready.
 */
import "../kit/stylesheet.css";
import { drawShellParts } from "../shell-parts/shell-parts.tsx";
import { shell } from "../window/shell.ts";

drawShellParts();
void shell.ready();
