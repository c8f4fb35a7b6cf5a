import type { ReactNode } from "react";
import { useSelector } from "react-redux";
import { currentPathSelector } from "#shared/state/navigation.ts";

interface RouteProps {
  path: string | readonly string[];
  children: ReactNode;
}

const validatePath = (path: RouteProps["path"], currentPath: string): boolean =>
  typeof path === "string" ? path === currentPath : path.includes(currentPath);

/** Shows its content while the window is at the given path, or at one of them. */
export function Route({ path, children }: RouteProps) {
  const currentPath = useSelector(currentPathSelector);
  return validatePath(path, currentPath) ? children : null;
}

interface TerminalRouteProps {
  /** The path of a tab, which is its id. */
  path: string;
  children: ReactNode;
}

/** The same for the content of a tab. */
export const TerminalRoute = (props: TerminalRouteProps) => <Route {...props} />;
