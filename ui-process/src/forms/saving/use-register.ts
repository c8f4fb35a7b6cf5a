import { createRef, type RefObject, useState } from "react";

interface RegisterOptions {
  required?: boolean;
  value?: unknown;
}

type Registered<Options> = Options & { name: string; inputRef: RefObject<HTMLInputElement | null> };

/** Keeps the inputs of a form, so that the first required one that is empty can get the focus. */
export function useRegister() {
  const [registry] = useState(() => {
    const fields = new Map<string, Registered<RegisterOptions>>();
    return {
      /** Gives the properties for the input to take. */
      register<Options extends RegisterOptions>(name: string, options: Options): Registered<Options> {
        const field = { ...options, name, inputRef: fields.get(name)?.inputRef ?? createRef() };
        fields.set(name, field);
        return field;
      },
      focusRequiredFields(): void {
        const empty = fields
          .values()
          .find((field) => field.required && !field.value && field.inputRef.current);
        empty?.inputRef.current?.focus();
      },
    };
  });
  return registry;
}
