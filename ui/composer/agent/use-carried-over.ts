import { useState } from "react";
import { shareStructure } from "#ui/store/structural-sharing.ts";

/** A value that each render makes anew out of what it was. Made again of the same, it must stay the same. */
export const useCarriedOver = <Value>(make: (previous: Value | null) => Value | null): Value | null => {
  const [kept, setKept] = useState<Value | null>(null);
  const value = shareStructure(kept, make(kept));
  if (value !== kept) setKept(() => value);
  return value;
};
