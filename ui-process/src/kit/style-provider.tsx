import { CacheProvider, ThemeProvider } from "@emotion/react";
import type { ReactNode } from "react";
import { styleCache } from "./style-cache.ts";
import { theme } from "./theme.ts";

/**
 * Wraps every React root of a window. The component library's own theme provider would add colour schemes and default
 * properties, which our theme does without.
 */
export function StyleProvider({ children }: { children: ReactNode }) {
  return (
    <CacheProvider value={styleCache}>
      <ThemeProvider theme={theme}>{children}</ThemeProvider>
    </CacheProvider>
  );
}
