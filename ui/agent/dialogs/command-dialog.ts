import { type ReactNode, useCallback, useLayoutEffect, useRef, useState } from "react";

/** What a composer gets of a dialog that a slash command opens. */
export interface CommandDialog<Arguments extends readonly unknown[], Result = void> {
  /** What it throws is shown where the command was typed. */
  readonly open: (...typed: Arguments) => Result;
  /** Null while the dialog is closed. It covers the page, wherever the composer places it. */
  readonly panel: ReactNode;
}

/**
 * Whether a dialog is open, and with what. It belongs to a scope, such as the chosen card: once that changes, it is closed
 * for good. `open` returns false where nothing opens: one is open already, or whoever asks does so for a scope that is gone.
 */
export const useOpening = <Content>(scope: string) => {
  const [opening, setOpening] = useState<{ readonly scope: string; readonly content: Content } | null>(null);
  if (opening && opening.scope !== scope) setOpening(null);
  const content = opening?.scope === scope ? opening.content : null;
  const isOpen = content !== null;

  const currentScope = useRef(scope);
  useLayoutEffect(() => {
    currentScope.current = scope;
  }, [scope]);

  const open = useCallback(
    (wanted: Content): boolean => {
      if (isOpen || scope !== currentScope.current) return false;
      setOpening({ scope, content: wanted });
      return true;
    },
    [isOpen, scope],
  );
  const close = useCallback(() => setOpening(null), []);
  return { content, open, close };
};
