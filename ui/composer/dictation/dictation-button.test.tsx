// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { DictationButton } from "./dictation-button.tsx";

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

// The first click ends the recording. The one 500 ms later meets the transcribing phase, where a
// press means calling off, and has to be swallowed. Another 500 ms later a click counts again,
// which makes two toggles in all.
test("a second tap on what ended the recording does not call off what was said", () => {
  vi.useFakeTimers();
  const toggle = vi.fn();
  const { rerender } = render(<DictationButton available phase="recording" toggle={toggle} />);
  fireEvent.click(screen.getByRole("button"));
  rerender(<DictationButton available phase="transcribing" toggle={toggle} />);
  act(() => vi.advanceTimersByTime(500));
  fireEvent.click(screen.getByRole("button"));
  expect(toggle).toHaveBeenCalledTimes(1);
  act(() => vi.advanceTimersByTime(500));
  fireEvent.click(screen.getByRole("button"));
  expect(toggle).toHaveBeenCalledTimes(2);
});
