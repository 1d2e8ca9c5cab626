// @vitest-environment happy-dom
import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useKeptDisabled } from "./use-kept-disabled.ts";

const Button = ({ isDisabled, press }: { readonly isDisabled: boolean; readonly press: () => void }) => (
  <button type="button" {...useKeptDisabled(isDisabled)} onClick={press} />
);

test("a button keeps the focus when it is disabled under it, and takes no press", () => {
  const press = vi.fn();
  const { rerender } = render(<Button isDisabled={false} press={press} />);
  const button = screen.getByRole<HTMLButtonElement>("button");
  // The hook compares `document.activeElement` with the button, so a real focus is needed; a
  // made-up focus event would not change that.
  act(() => button.focus());
  rerender(<Button isDisabled press={press} />);
  expect([button.disabled, button.getAttribute("aria-disabled")]).toEqual([false, "true"]);
  fireEvent.click(button);
  expect(press).not.toHaveBeenCalled();
  // Leaving the button ends the exception: `hasFocus` turns false, and the real `disabled`
  // attribute takes over.
  act(() => button.blur());
  expect(button.disabled).toBe(true);
});
