import type { Device, World } from "./whole-app.ts";

/** A new account's phone, with an agent chosen on its computer. */
export const openAgent = async (
  world: World,
  engine: "Codex" | "Claude Code",
  { theme }: Pick<Device, "theme"> = {},
) => {
  const person = await world.backend.auth.accounts.create();
  const computer = await world.openComputer(person, { name: "Study" });
  const phone = await world.openPhone("android", { screen: "phone", theme });
  await phone.signIn(person.email);
  const { page } = phone;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const field = page.locator(".composer-shell textarea");
  await button("Agent").tap();
  if (engine !== "Codex") {
    await button(engine).tap();
    await button("Batch").waitFor();
  }
  await page.getByRole("combobox", { name: "Execution computer" }).tap();
  await page.getByRole("option", { name: "Study" }).tap();
  return {
    ...{ computer, phone, page, button, field },
    answer: page.locator(".detail-turn").last(),
    pressBack: () => page.evaluate(() => window.emulatedPhone.pressBack()),
    run: async (command: string) => {
      await field.fill(command);
      await button("Run command").tap();
    },
  };
};
