import { expect, test } from "vitest";
import { createThemeStore } from "./theme-store.ts";

const device = (dark: boolean, stored: string | null = null) => {
  const media = Object.assign(new EventTarget(), { matches: dark });
  const kept = new Map(stored === null ? [] : [["mossferry.theme", stored]]);
  const applied: string[] = [];
  const store = createThemeStore({
    storage: { getItem: (key) => kept.get(key) ?? null, setItem: (key, value) => void kept.set(key, value) },
    media,
    apply: ({ preference, resolved }) => applied.push(`${preference} ${resolved}`),
  });
  const turn = (matches: boolean): void => {
    media.matches = matches;
    media.dispatchEvent(new Event("change"));
  };
  return { store, kept, applied, turn };
};

test.each([
  [null, "system", "system dark"],
  ["sepia", "system", "system dark"],
  ["light", "light", "light light"],
])("starts with %s stored", (stored, keptAfter, look) => {
  const { kept, applied } = device(true, stored);
  expect(kept.get("mossferry.theme")).toBe(keptAfter);
  expect(applied).toEqual([look]);
});

test("follows the device while the preference leaves it to the device, and tells only real changes", () => {
  const { store, applied, turn } = device(true);
  let told = 0;
  store.subscribe(() => {
    told += 1;
  });
  const first = store.getSnapshot();
  store.setPreference("system");
  expect(store.getSnapshot()).toBe(first);
  turn(false);
  store.setPreference("dark");
  turn(true);
  turn(false);
  expect(applied).toEqual(["system dark", "system light", "dark dark"]);
  expect(told).toBe(2);

  store.setPreference(undefined);
  store.dispose();
  turn(true);
  expect(applied.at(-1)).toBe("system light");
  expect(told).toBe(3);
});
