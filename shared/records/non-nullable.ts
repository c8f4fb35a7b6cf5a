export function isNonNullable<Value>(value: Value): value is NonNullable<Value> {
  return value !== null && value !== undefined;
}

export function mapNonNullable<Value, Mapped>(
  value: Value,
  map: (value: NonNullable<Value>) => Mapped,
): Mapped | undefined {
  return isNonNullable(value) ? map(value) : undefined;
}
