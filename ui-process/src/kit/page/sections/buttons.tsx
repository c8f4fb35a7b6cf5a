/*
 * Builds two sections of the kit page that show buttons in their colours, variants, sizes and
 * states. The first crosses variants with colours, then goes through the sizes, and hands each
 * combination to one helper that draws the same row of states. States that normally need a pointer
 * or a keyboard are wrapped in Forced. The second covers buttons in running text and toolbars, and
 * keeps the last menu choice in local state so that a click becomes visible in a title.
 */
import { useState } from "react";
import {
  BackButton,
  Button,
  type ButtonColor,
  type ButtonProps,
  type ButtonSize,
  type ButtonVariant,
  FormBackButton,
  FormSaveButton,
  IconButton,
  InlineButton,
  LinkButton,
  PencilIcon,
  PlusIcon,
  ToolbarAction,
  ToolbarButton,
  ToolbarButtonWithMenu,
  Typography,
  useHandledClick,
} from "../../index.ts";
import { Examples, Forced, longText, OnColor, type SectionContent } from "../section.tsx";

/**
 * Each size is both the React key and part of a title, so a size added here gets its own block
 * without further changes.
 */
const sizes: ButtonSize[] = ["tiny", "small", "medium", "large"];
const colors: ButtonColor[] = ["regular", "regularLight", "destructive", "accent", "white", "promo"];
const variants: ButtonVariant[] = ["contained", "ghost"];

/** A button in its default state and in every other one. */
function States(props: ButtonProps) {
  // The props are spread first, so the flags written after them win: the fifth button shows
  // progress whatever the caller passes. The icon-only button has no text, so its name has to come
  // from aria-label.
  return (
    <>
      <Button {...props}>Connect</Button>
      <Forced state="hover">
        <Button {...props}>Hovered</Button>
      </Forced>
      <Forced state="focus">
        <Button {...props}>Focused</Button>
      </Forced>
      <Forced state="active">
        <Button {...props}>Pressed</Button>
      </Forced>
      <Button {...props} progress>
        Connect
      </Button>
      <Button {...props} disabled>
        Disabled
      </Button>
      <Button {...props} leftIcon={<PlusIcon />}>
        New host
      </Button>
      <Button {...props} iconOnly aria-label="Add">
        <PlusIcon />
      </Button>
    </>
  );
}

/**
 * The click handler returns a promise that resolves after 1000 ms. The hook's status is printed in
 * the label and also drives the progress look, so one click lets both be watched while the promise
 * is pending.
 */
function HandledButton() {
  const { handleClick, status } = useHandledClick({
    onClick: () => new Promise((resolve) => setTimeout(resolve, 1000)),
  });
  return (
    <Button onClick={handleClick} progress={status === "loading"}>
      Awaited: {status}
    </Button>
  );
}

export const buttons: SectionContent = {
  id: "buttons",
  title: "Buttons",
  // Two variants times six colours give 12 blocks. The key joins both values, as "contained
  // accent" does, because a colour alone occurs once in each variant. White is drawn inside
  // OnColor in both variants; the other colours stand directly on the page.
  Content: () => (
    <>
      {variants.map((variant) =>
        colors.map((color) => (
          <Examples key={`${variant} ${color}`} title={`${color}, ${variant}`}>
            {color === "white" ? (
              <OnColor>
                <States color={color} variant={variant} />
              </OnColor>
            ) : (
              <States color={color} variant={variant} />
            )}
          </Examples>
        )),
      )}
      {sizes.map((size) => (
        <Examples key={size} title={`Size "${size}"`}>
          <States size={size} color="accent" />
          <Button size={size} iconOnly progress aria-label="Add">
            <PlusIcon />
          </Button>
          <Button size={size} rightIcon={<PlusIcon />} progress progressPosition="right">
            Right icon
          </Button>
        </Examples>
      ))}
      <Examples title="Full width, and far too much text">
        <div style={{ width: 300 }}>
          <Button fullWidth color="accent">
            Continue
          </Button>
        </div>
        <div style={{ width: 300 }}>
          <Button fullWidth leftIcon={<PlusIcon />}>
            {longText}
          </Button>
        </div>
      </Examples>
      <Examples title="Of forms, filter rows and rows of lists">
        <FormBackButton />
        <BackButton>Hosts</BackButton>
        <BackButton hasLabel={false} />
        <FormSaveButton />
        <FormSaveButton progress />
        <ToolbarButton>New tag</ToolbarButton>
        <ToolbarAction icon={<PlusIcon />} name="New tag" onClick={() => {}} />
        <LinkButton>Create a team</LinkButton>
        <IconButton aria-label="Edit">
          <PencilIcon />
        </IconButton>
        <HandledButton />
      </Examples>
    </>
  ),
};

/**
 * Without a colour the label falls back to "No colour" and the buttons receive undefined, which
 * shows how they look when the prop is left out.
 */
function InlineStates({ color }: { color?: string }) {
  return (
    <Typography color="secondary">
      {color ?? "No colour"}: not now? <InlineButton color={color}>Do it later</InlineButton>,{" "}
      <Forced state="hover">
        <InlineButton color={color}>hovered</InlineButton>
      </Forced>
      ,{" "}
      <Forced state="focus">
        <InlineButton color={color}>focused</InlineButton>
      </Forced>
      ,{" "}
      <InlineButton color={color} underline>
        underlined
      </InlineButton>
      ,{" "}
      <InlineButton color={color} progress>
        under way
      </InlineButton>
      ,{" "}
      <InlineButton color={color} disabled>
        disabled
      </InlineButton>
    </Typography>
  );
}

export const moreButtons: SectionContent = {
  id: "more-buttons",
  title: "Buttons in text and toolbars",
  // Content calls useState, so it must be rendered as a component and not called as a plain
  // function, or the hook would belong to the caller.
  Content: () => {
    // Both the main action and the menu handlers write here. Picking "Import", for example, makes
    // the title end in "Chosen: Import". The disabled example has no handlers and leaves this
    // value alone.
    const [lastChoice, choose] = useState("nothing yet");
    return (
      <>
        <Examples title="Words that are buttons">
          <div>
            {[undefined, "regular", "destructive", "accent", "var(--blueberry)"].map((color) => (
              <InlineStates key={color ?? "none"} color={color} />
            ))}
          </div>
        </Examples>
        <Examples title={`An action and a menu of others. Chosen: ${lastChoice}`}>
          <ToolbarButtonWithMenu
            onClick={() => choose("New host")}
            menuItems={() => [
              { name: "New group", handler: () => choose("New group") },
              { name: "Import", handler: () => choose("Import") },
            ]}
          >
            <PlusIcon width={14} height={14} /> New host
          </ToolbarButtonWithMenu>
          <ToolbarButtonWithMenu disabled menuItems={() => [{ name: "Import" }]}>
            <PlusIcon width={14} height={14} /> Disabled
          </ToolbarButtonWithMenu>
        </Examples>
      </>
    );
  },
};
