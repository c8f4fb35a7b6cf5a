interface NestedForm<Form> {
  formId: string;
  /** The form that was opened from this one. */
  internalForm?: Form | null;
}

export function findFormById<Form extends NestedForm<Form>>(
  form: Form | null | undefined,
  formId: string | null | undefined,
): Form | undefined {
  if (!formId) return undefined;
  for (let next = form; next; next = next.internalForm) if (next.formId === formId) return next;
  return undefined;
}
