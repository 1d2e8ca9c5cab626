import { pageStorage } from "#engine/shared/page-storage.ts";

const onboardingKey = "mossferry.onboarding.v2";

/** Whether nobody has closed the guide for newcomers on this device yet. */
export const isOnboardingVisible = (): boolean => pageStorage.getItem(onboardingKey) !== "dismissed";

export const dismissOnboarding = (): void => pageStorage.setItem(onboardingKey, "dismissed");
