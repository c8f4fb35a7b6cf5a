import type { CSSObject } from "@emotion/react";
import type { Theme } from "@mui/material/styles";
import { createCssAndCx } from "tss-react/cssAndCx";
import { styleCache } from "./style-cache.ts";
import { theme } from "./theme.ts";

type ClassName = string | false | null | undefined | Record<string, unknown>;

type Rules<Name extends string> = Record<Name, CSSObject>;

/** May name classes of its own set, to style one element by the state of another. */
type MakeRules<Parameters, Name extends string, Referable extends string> = (
  theme: Theme,
  parameters: Parameters,
  classes: Record<Referable, string>,
) => Rules<Name>;

interface Styles<Name extends string> {
  classes: Record<Name, string>;
  cx: typeof cx;
}

const tss = createCssAndCx({ cache: styleCache });
const joined = new Map<string, string>();
let ruleSetCount = 0;

/** Joins class names. If several set the same property, the last one wins. */
export function cx(...names: ClassName[]): string {
  const given = names.flatMap(toNames).join(" ");
  let result = joined.get(given);
  if (result === undefined) {
    result = tss.cx(given);
    joined.set(given, result);
  }
  return result;
}

function toNames(name: ClassName): string[] {
  if (!name) return [];
  return typeof name === "string" ? [name] : Object.keys(name).filter((key) => name[key]);
}

/**
 * Returns a factory for style hooks. Colours come from the stylesheet's tokens, so rules never depend on the light
 * or dark theme, and each set of parameters is turned into classes only once per page.
 */
export function defineStyles<Parameters = void, Referable extends string = never>() {
  return <Name extends string>(rules: Rules<Name> | MakeRules<Parameters, Name, Referable>) => {
    const known = new Map<string, Styles<Name>>();
    const setId = ++ruleSetCount;

    return function useStyles(parameters: Parameters): Styles<Name> {
      const key = parameters === undefined ? "" : JSON.stringify(parameters);
      let styles = known.get(key);
      if (!styles) {
        styles = { classes: makeClasses(rules, parameters, `kit-${setId}`), cx };
        known.set(key, styles);
      }
      return styles;
    };
  };
}

function makeClasses<Parameters, Name extends string, Referable extends string>(
  rules: Rules<Name> | MakeRules<Parameters, Name, Referable>,
  parameters: Parameters,
  prefix: string,
): Record<Name, string> {
  // A rule that others refer to gets a plain class next to its generated one, which survives when classes are
  // merged.
  const referred = new Set<string>();
  const references = new Proxy({} as Record<Referable, string>, {
    get(_, name: string) {
      referred.add(name);
      return `${prefix}-${name}`;
    },
  });
  const made = typeof rules === "function" ? rules(theme, parameters, references) : rules;
  const classes = {} as Record<Name, string>;
  for (const name in made) {
    const generated = tss.css(made[name]);
    classes[name] = referred.has(name) ? `${prefix}-${name} ${generated}` : generated;
  }
  return classes;
}
