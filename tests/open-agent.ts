import type { Locator, Page } from "playwright-core";
import type { Device, World } from "./whole-app.ts";

/** A new account's phone, with an agent chosen on its computer. */
export const openAgent = async (
  world: World,
  engine: "Codex" | "Claude Code",
  { screen = "phone", theme }: Pick<Device, "screen" | "theme"> = {},
) => {
  const person = await world.backend.auth.accounts.create();
  const computer = await world.openComputer(person, { name: "Study" });
  const phone = await world.openPhone("android", { screen, theme });
  await phone.signIn(person.email);
  const { page } = phone;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const field = page.locator(".composer-shell textarea");
  const press = (control: Locator) => (screen === "phone" ? control.tap() : control.click());
  await press(button("Agent"));
  if (engine !== "Codex") {
    await press(button(engine));
    await button("Batch").waitFor();
  }
  await press(page.getByRole("combobox", { name: "Execution computer" }));
  await press(page.getByRole("option", { name: "Study" }));
  return {
    computer,
    phone,
    page,
    button,
    field,
    answer: page.locator(".detail-turn").last(),
    pressBack: () => page.evaluate(() => window.emulatedPhone.pressBack()),
    run: async (command: string) => {
      await field.fill(command);
      await button("Run command").tap();
    },
  };
};

/** As people do it, who first have to see that the button now says "Stop". A press that comes sooner is not heard. */
export const stopTurn = async (page: Page, label: string | RegExp): Promise<void> => {
  const stop = page.locator(".composer-send").and(page.getByRole("button", { name: label }));
  await stop.waitFor();
  await page.waitForTimeout(500);
  await stop.click();
};
