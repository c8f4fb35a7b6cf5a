/*
 * Changes the font size in the state by one step or to a typed number. The field has its own text,
 * because that may be a number not yet finished; an effect replaces it whenever the size changes,
 * and leaving the field puts the current size back.
 */
import { mdiMinus, mdiPlus } from "@mdi/js";
import { useEffect, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { changeFontSize, fontSizeSelector } from "#shared/state/terminal-settings.ts";
import { colorSchemes } from "#shared/terminal/color-schemes.ts";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { InputField } from "../../kit/forms/input-field.tsx";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";

const MinusIcon = createPathIcon("MinusIcon", mdiMinus);
const PlusIcon = createPathIcon("PlusIcon", mdiPlus);

const useStyles = defineStyles()({
  stepper: { display: "flex", gap: 5 },
  field: { width: 56, "& input": { textAlign: "center" } },
});

/** Sets the font size of all terminals. */
export function TextSizeStepper() {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const size = useSelector(fontSizeSelector);
  const [min, max] = [colorSchemes.getMinFontSize(), colorSchemes.getMaxFontSize()];
  const [text, setText] = useState(String(size));
  useEffect(() => setText(String(size)), [size]);

  // With limits of 8 and 40, say, typing 1 only shows it, a 2 after it sets 12, and 123 becomes
  // 40.
  const type = (typed: string) => {
    // An emptied field counts as 0, so it can stay empty while the smallest size is above that.
    const digits = typed.replace(/\D/g, "");
    // A small number may be the first digit of a larger one.
    if (Number(digits) < min) return setText(digits);
    const capped = Math.min(Number(digits), max);
    // The effect cannot do this alone: at size 40 with that maximum, typing 400 leaves the size as
    // it is, and the text must still return to 40.
    setText(String(capped));
    if (capped !== size) dispatch(changeFontSize(capped));
  };
  return (
    <div className={classes.stepper}>
      <IconButton
        aria-label="Smaller text"
        disabled={size <= min}
        onClick={() => dispatch(changeFontSize(size - 1))}
      >
        <MinusIcon />
      </IconButton>
      <InputField
        className={classes.field}
        value={text}
        slotProps={{ htmlInput: { "aria-label": "Text Size", inputMode: "numeric" } }}
        onChange={({ target }) => type(target.value)}
        onBlur={() => setText(String(size))}
      />
      <IconButton
        aria-label="Larger text"
        disabled={size >= max}
        onClick={() => dispatch(changeFontSize(size + 1))}
      >
        <PlusIcon />
      </IconButton>
    </div>
  );
}
