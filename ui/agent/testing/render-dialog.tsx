/*
 * Runs a dialog hook inside a mounted component, so that tests can drive it. Each render notes the
 * hook's newest value in a closure variable, which the returned `dialog()` reads. Another card
 * reaches the same mounted component as a new scope, so the hook's state lives on.
 */
import { render } from "@testing-library/react";
import type { ReactNode } from "react";

interface HolderProps<Dialog> {
  readonly scope: string;
  readonly useDialog: (scope: string) => Dialog;
  readonly onRender: (dialog: Dialog) => void;
}

const Holder = <Dialog extends { readonly panel: ReactNode }>({ scope, useDialog, onRender }: HolderProps<Dialog>) => {
  const dialog = useDialog(scope);
  onRender(dialog);
  return dialog.panel;
};

/** Stands in for a composer that has one dialog. */
export const renderDialog = <Dialog extends { readonly panel: ReactNode }>(useDialog: (scope: string) => Dialog) => {
  let newest: Dialog | undefined;
  const hold = (scope: string) => (
    <Holder
      scope={scope}
      useDialog={useDialog}
      onRender={(dialog) => {
        newest = dialog;
      }}
    />
  );
  const { rerender, unmount } = render(hold("first card"));
  return {
    // Ask anew after each update, since a value kept from before belongs to an older render.
    dialog: (): Dialog => {
      if (!newest) throw new Error("It was not rendered");
      return newest;
    },
    chooseCard: (card: string) => rerender(hold(card)),
    unmount,
  };
};
