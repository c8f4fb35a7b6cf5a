import LibraryCircularProgress, { type CircularProgressProps } from "@mui/material/CircularProgress";

/** A spinner in the colour of the text around it. */
export function CircularProgress(props: CircularProgressProps) {
  return <LibraryCircularProgress color="inherit" size={20} thickness={4.5} {...props} />;
}
