import { DropArea, type DropAreaProps, VellmarEntityIcon } from "../../kit/index.ts";

/** The area that takes a dropped key file, or asks for one when it is clicked. */
export function KeyDrop(props: Omit<DropAreaProps, "children">) {
  return (
    <DropArea {...props}>
      <VellmarEntityIcon icon="key" />
      Drag and drop a private key file to import
    </DropArea>
  );
}
