/*
 * Renders the text section, with the Typography component in its variants, colours, effects and
 * overflow behaviour. The two typed lists drive the first two groups, and each sample prints the
 * name of the value it shows. It has no state.
 */
import { Typography, type TypographyColor, type TypographyVariant } from "../../text/typography.tsx";
import { Examples, longText, type SectionContent } from "../section.tsx";

/**
 * The annotation rejects a name outside the union, but it doesn't notice a variant missing from
 * the list, so a new variant must be added here by hand.
 */
const variants: TypographyVariant[] = [
  "h1",
  "h2",
  "mediumH2",
  "h3",
  "subtitle1",
  "subtitle2",
  "body1",
  "mediumBody1",
  "boldBody1",
  "body2",
  "boldBody2",
];

/**
 * As with the variants, the compiler catches a wrong name and not an absent one. Names double as
 * React keys and must stay unique.
 */
const colors: TypographyColor[] = [
  "inherit",
  "initial",
  "primary",
  "main",
  "secondary",
  "deprecatedSecondary",
  "error",
  "success",
  "info",
  "warning",
  "accent",
];

export const text: SectionContent = {
  id: "text",
  title: "Text",
  // The last group puts the same long text in one 300 wide box twice, with and without ellipsis,
  // to compare cutting with wrapping.
  Content: () => (
    <>
      <Examples title="Variants">
        <div>
          {variants.map((variant) => (
            <Typography key={variant} variant={variant}>
              {variant}: Connected to 10.0.0.12 in 0.4 s
            </Typography>
          ))}
        </div>
      </Examples>
      <Examples title="Colours">
        {colors.map((color) => (
          <Typography key={color} color={color}>
            {color}
          </Typography>
        ))}
      </Examples>
      <Examples title="Effects">
        <Typography bold>bold</Typography>
        <Typography bolder>bolder</Typography>
        <Typography uppercase>uppercase</Typography>
        <Typography italic>italic</Typography>
        <Typography underline>underline</Typography>
        <Typography variant="h3" highlighter>
          Marked <mark>words</mark>
        </Typography>
        <Typography variant="h3" highlighter="keyloom-gradient">
          Marked <mark>words</mark>
        </Typography>
      </Examples>
      <Examples title="Far too long, cut and wrapped">
        <div style={{ width: 300 }}>
          <Typography ellipsis>{longText}</Typography>
          <Typography color="secondary">{longText}</Typography>
        </div>
      </Examples>
    </>
  ),
};
