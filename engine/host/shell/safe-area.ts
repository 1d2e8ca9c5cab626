import type { Insets, Platform } from "#engine/platform/platform.ts";

const sides = ["top", "right", "bottom", "left"] as const;

/** Keeps the insets that the phone reports in style variables of the page. Only iOS reports any. */
export const installSafeAreaInsets = async ({ safeArea }: Pick<Platform, "safeArea">): Promise<void> => {
  if (!safeArea) return;
  let changes = 0;
  await safeArea.onInsetsChanged((insets) => {
    changes += 1;
    applyInsets(insets);
  });
  const changesBefore = changes;
  const insets = await safeArea.getInsets();
  // A change that came while the phone was answering is newer than the answer.
  if (changes === changesBefore) applyInsets(insets);
};

const applyInsets = (insets: Partial<Insets>): void => {
  for (const side of sides) {
    const value = insets[side];
    if (typeof value !== "number" || !Number.isFinite(value) || value < 0) continue;
    document.documentElement.style.setProperty(`--mossferry-ios-safe-area-${side}`, `${value}px`);
  }
};
