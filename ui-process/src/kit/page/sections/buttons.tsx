import {
  Button,
  type ButtonColor,
  type ButtonProps,
  type ButtonSize,
  type ButtonVariant,
} from "../../buttons/button.tsx";
import { PlusIcon } from "../../icons/interface-icons.tsx";
import { Examples, Forced, longText, type SectionContent } from "../section.tsx";

const sizes: ButtonSize[] = ["tiny", "small", "medium", "large"];
const colors: ButtonColor[] = ["regular", "regularLight", "destructive", "accent", "white", "promo"];
const variants: ButtonVariant[] = ["contained", "ghost"];

/** At rest and in every other state. */
function States(props: ButtonProps) {
  return (
    <>
      <Button {...props}>Connect</Button>
      <Forced state="hover">
        <Button {...props}>Hovered</Button>
      </Forced>
      <Forced state="focus">
        <Button {...props}>Focused</Button>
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

export const buttons: SectionContent = {
  id: "buttons",
  title: "Buttons",
  Content: () => (
    <>
      {variants.map((variant) =>
        colors.map((color) => (
          <Examples key={`${variant} ${color}`} title={`${color}, ${variant}`}>
            <States color={color} variant={variant} />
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
          <Button fullWidth>{longText}</Button>
        </div>
      </Examples>
    </>
  ),
};
