/*
 * Edits a list of name and value pairs as a draft and hands it over on save. Rows carry an extra
 * key for React, added on the way in and dropped on the way out, so the record never sees it.
 * Saving needs a valid name in every row; with no rows left that holds as well, and null is
 * submitted.
 */
import { useRef, useState } from "react";
import type { EnvVariable } from "#shared/records/env-variables.ts";
import { EditorForm, useFocusAfterSlide } from "../../../forms/index.ts";
import {
  Button,
  defineStyles,
  FormCard,
  FormInputField,
  IconButton,
  PlusIcon,
  TrashIcon,
  Typography,
} from "../../../kit/index.ts";

/**
 * Needs at least one character and forbids whitespace and "=". "LANG" passes, while "MY VAR",
 * "A=B" and an empty name fail, so a blank row blocks saving until it is filled or removed.
 */
const isValidName = (name: string) => /^[^\s=]+$/.test(name);
/**
 * The random key stays with the row. With the index as key, removing the first of three rows would
 * make React reuse its inputs for the second and drop the last one's.
 */
const newRow = (variable: EnvVariable = { name: "", value: "" }) => ({
  ...variable,
  key: crypto.randomUUID(),
});

const useStyles = defineStyles()({
  title: { display: "flex", alignItems: "center", justifyContent: "space-between", height: 21 },
});

interface EnvironmentVariablesFormProps {
  variables: EnvVariable[] | null | undefined;
  hostTitle: string;
  /** Gets null for an empty list, so that the record inherits its group's variables again. */
  onSubmit: (variables: EnvVariable[] | null) => void;
  onClose: () => void;
}

export function EnvironmentVariablesForm({
  variables,
  hostTitle,
  onSubmit,
  onClose,
}: EnvironmentVariablesFormProps) {
  const { classes } = useStyles();
  // An empty or absent list begins with one blank row, ready for typing.
  const [rows, setRows] = useState(() => (variables?.length ? variables.map(newRow) : [newRow()]));
  // Marks the row that was just added, so its name field takes the focus when it mounts.
  const [addedKey, setAddedKey] = useState<string>();
  const firstName = useRef<HTMLInputElement>(null);
  // Focus is asked for when there was nothing to edit; with existing variables no field is
  // favoured.
  useFocusAfterSlide(firstName, !variables?.length);
  // Copies the array and the row, keeping the row's key, so the input being typed in is not
  // remounted.
  const edit = (index: number, fields: Partial<EnvVariable>) =>
    setRows(rows.with(index, { ...rows[index]!, ...fields }));
  const add = () => {
    const row = newRow();
    setRows([...rows, row]);
    setAddedKey(row.key);
  };
  return (
    <EditorForm
      title="Environment Variables"
      canSave={rows.every(({ name }) => isValidName(name))}
      onSave={() => onSubmit(rows.length > 0 ? rows.map(({ name, value }) => ({ name, value })) : null)}
      onClose={onClose}
    >
      <FormCard>
        <Typography color="primary">
          Set environment variables for {hostTitle ? <b>{hostTitle}</b> : "this connection"}. The server takes
          only those that its AcceptEnv setting allows.
        </Typography>
        <Button fullWidth size="medium" leftIcon={<PlusIcon />} onClick={add}>
          Add a variable
        </Button>
      </FormCard>
      {rows.map(({ key, name, value }, index) => (
        <FormCard key={key}>
          <div className={classes.title}>
            <Typography component="h3" bold color="primary">
              Variable
            </Typography>
            <IconButton
              size="small"
              color="regularLight"
              aria-label="Remove variable"
              onClick={() => setRows(rows.toSpliced(index, 1))}
            >
              <TrashIcon />
            </IconButton>
          </div>
          <FormInputField
            required
            placeholder="Variable"
            value={name}
            inputRef={index === 0 ? firstName : undefined}
            autoFocus={key === addedKey}
            spellCheck={false}
            error={name !== "" && !isValidName(name) && { message: "A name has no blanks and no “=”." }}
            onChange={({ target }) => edit(index, { name: target.value })}
          />
          <FormInputField
            required
            placeholder="Value"
            value={value}
            spellCheck={false}
            onChange={({ target }) => edit(index, { value: target.value })}
          />
        </FormCard>
      ))}
    </EditorForm>
  );
}
