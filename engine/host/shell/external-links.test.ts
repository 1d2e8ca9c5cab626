// @vitest-environment happy-dom
// @vitest-environment-options { "url": "https://localhost/index.html" }
import { afterEach, expect, test, vi } from "vitest";
import { installExternalLinks } from "./external-links.ts";

// This page follows links by opening a window; a browser does not.
HTMLAnchorElement.prototype.dispatchEvent = HTMLElement.prototype.dispatchEvent;

const openWindow = vi.fn((..._request: unknown[]) => null);
window.open = openWindow;
const openExternalUrl = vi.fn(async () => true);
installExternalLinks({ openExternalUrl });

// The installation happens once for all tests, since its click listener stays on the document.
// Only the recorded calls and the page content are reset.
afterEach(() => {
  openWindow.mockClear();
  openExternalUrl.mockClear();
  document.body.replaceChildren();
});

/** Clicks the element marked with the id "here"; returns whether the page itself may still follow the link. */
const click = (html: string): boolean => {
  document.body.innerHTML = html;
  const target = document.querySelector("#here");
  // dispatchEvent returns false once a listener has called preventDefault, which works only
  // because the event is cancelable. Without bubbling, the click would not reach the listener on
  // the document.
  return target?.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true })) ?? false;
};

test("web links open in the system browser, also when something inside them is clicked", () => {
  expect(click('<a href="https://example.org/a"><b id="here">a</b></a>')).toBe(false);
  expect(click('<a id="here" href="//example.org/b">b</a>')).toBe(false);
  expect(openExternalUrl.mock.calls).toEqual([["https://example.org/a"], ["https://example.org/b"]]);
});

test.each([
  ["a footnote, although the page itself has a web address", '<a id="here" href="#fn-1">1</a>'],
  ["another page of the app", '<a id="here" href="/licences.html">licences</a>'],
  ["another scheme", '<a id="here" href="mailto:a@example.org">write</a>'],
  ["a download", '<a id="here" href="https://example.org/a.pdf" download>save</a>'],
  ["no link", '<p id="here">text</p>'],
])("leaves %s to the page", (_, html) => {
  expect(click(html)).toBe(true);
  expect(openExternalUrl).not.toHaveBeenCalled();
});

test("leaves a click alone that the page has dealt with", () => {
  const deal = (event: Event): void => event.preventDefault();
  // The body comes before the document as the event bubbles, so the click is already dealt with
  // when the installed listener sees it.
  document.body.addEventListener("click", deal);
  click('<a id="here" href="https://example.org/">a</a>');
  document.body.removeEventListener("click", deal);
  expect(openExternalUrl).not.toHaveBeenCalled();
});

test("a window opened by the page leads to the system browser only when it leaves the app", () => {
  expect(window.open("https://example.org/", "_blank", "noopener")).toBeNull();
  expect(openExternalUrl.mock.calls).toEqual([["https://example.org/"]]);
  expect(openWindow).not.toHaveBeenCalled();
  // A blob address is neither http nor https, although its text contains the page's origin. It
  // goes to the former window.open with its arguments unchanged.
  window.open("blob:https://localhost/1", "_blank");
  window.open("#fn-1");
  expect(openWindow.mock.calls).toEqual([["blob:https://localhost/1", "_blank"], ["#fn-1"]]);
  expect(openExternalUrl).toHaveBeenCalledTimes(1);
});
