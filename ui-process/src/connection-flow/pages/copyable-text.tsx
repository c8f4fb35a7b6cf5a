/*
 * Splits a text into plain pieces and links, draws the links as buttons, and leaves opening and
 * copying to its caller.
 */
import { Button } from "../../kit/buttons/button.tsx";
import { InlineButton } from "../../kit/buttons/inline-button.tsx";
import { CopyIcon } from "../../kit/icons/interface-icons.tsx";
import { Typography, type TypographyProps } from "../../kit/text/typography.tsx";

interface CopyableTextProps {
  text: string;
  onClickLink: (url: string) => void;
  onCopyText: (text: string) => void;
  TypographyProps?: TypographyProps;
}

/**
 * The capturing group makes split() keep the links, so they land at the odd indexes: a text with
 * one link gives [before, link, after], with "" for an empty side. The last character class leaves
 * closing punctuation out, so a full stop after a link stays plain text.
 */
const links = /(https?:\/\/[^\s<>"']*[^\s<>"'.,;:!?)\]])/;

/** Shows a text from the server. Its links can be opened, and the whole text can be copied. */
export function CopyableText({ text, onClickLink, onCopyText, TypographyProps }: CopyableTextProps) {
  return (
    <Typography color="secondary" whiteSpace="pre-wrap" wordBreak="break-word" {...TypographyProps}>
      {text.split(links).map((piece, index) =>
        index % 2 === 1 ? (
          <InlineButton key={index} color="accent" underline onClick={() => onClickLink(piece)}>
            {piece}
          </InlineButton>
        ) : (
          piece
        ),
      )}{" "}
      <Button
        size="tiny"
        variant="ghost"
        color="accent"
        iconOnly
        aria-label="Copy text"
        onClick={() => onCopyText(text)}
      >
        <CopyIcon />
      </Button>
    </Typography>
  );
}
