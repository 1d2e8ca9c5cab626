// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { getLanguage, pickText, setLanguage, startLanguage, subscribeLanguage } from "./language-store.ts";

test("a choice outlives a restart, marks the page and is told only when it changes something", () => {
  startLanguage();
  const listener = vi.fn();
  const unsubscribe = subscribeLanguage(listener);
  setLanguage("zh-CN");
  setLanguage("en");
  // The page gets a foreign mark while the store already holds "en". The next call must restore
  // the mark without a third call of the listener.
  document.documentElement.lang = "fr";
  setLanguage("en");
  expect(listener.mock.calls.length).toBe(2);
  expect([document.documentElement.lang, pickText("停止", "Stop")]).toEqual(["en", "Stop"]);

  unsubscribe();
  setLanguage("zh-CN");
  expect(listener.mock.calls.length).toBe(2);

  // The store still holds "zh-CN" here, so only a new read of the storage can give "en".
  localStorage.setItem("mossferry.language", "en");
  startLanguage();
  expect(getLanguage()).toBe("en");
});
