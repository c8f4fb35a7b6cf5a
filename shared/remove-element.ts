/** A new list without the element at the index; an index outside the list removes nothing. */
export function removeElementByIndex<Element>(list: readonly Element[], index: number): Element[] {
  return list.filter((_, position) => position !== index);
}
