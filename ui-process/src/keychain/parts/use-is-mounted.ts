import { useEffect, useRef } from "react";

/** For work that outlasts its form: a form that the user has left must not open anything when the work ends. */
export function useIsMounted(): () => boolean {
  const isMounted = useRef(true);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  return () => isMounted.current;
}
