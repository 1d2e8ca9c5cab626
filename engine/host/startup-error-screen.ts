import { pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";

/** Takes the place of the boot text when the start has failed. The way out is to restart the app. */
export const startupErrorScreen = (error: unknown): void => {
  console.error(error);
  const heading = document.createElement("strong");
  heading.role = "alert";
  heading.textContent = pickText("Mossferry 初始化失败", "Mossferry failed to start");
  const message = document.createElement("p");
  message.textContent = translateError(error) || String(error);
  const screen = document.createElement("main");
  screen.className = "mobile-bootstrap mobile-bootstrap--error";
  screen.append(heading, message);
  document.getElementById("root")?.replaceChildren(screen);
};
