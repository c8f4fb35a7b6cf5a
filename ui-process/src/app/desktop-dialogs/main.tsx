/*
 * Draws the desktop's menus and dialogs, and only then tells the shell that the page is ready.
 */
import "../../kit/stylesheet.css";
import { shell } from "../../base/desktop/shell.ts";
import { drawDesktopParts } from "../desktop-parts/desktop-parts.tsx";

drawDesktopParts();
void shell.ready();
