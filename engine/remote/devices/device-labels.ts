import { pickLanguage } from "#engine/language/language-store.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import type { RemoteDevice } from "./device-records.ts";

/** The name of a computer as the user tells it from the others. */
export const deviceLabel = (device: RemoteDevice, devices: readonly RemoteDevice[], language: Language): string => {
  const { id, name, snapshot } = device;
  const hasNamesake = devices.some((other) => other.id !== id && other.name === name);
  const parts = [name, profileMark(snapshot.instance?.profile, language), hasNamesake ? id.slice(0, 8) : ""];
  return parts.filter(Boolean).join(" · ");
};

const profileMark = (profile: string | undefined, language: Language): string => {
  if (profile === "development") return pickLanguage(language, "开发版", "Dev");
  return profile === "release" ? pickLanguage(language, "安装版", "Installed app") : "";
};

/** The app on a computer, within a sentence. */
export const appProfileLabel = (profile: string | undefined, language: Language): string => {
  if (profile === "development") return pickLanguage(language, "开发版", "the Dev app");
  if (profile === "release") return pickLanguage(language, "安装版", "the installed app");
  return pickLanguage(language, "另一个 App", "another app");
};
