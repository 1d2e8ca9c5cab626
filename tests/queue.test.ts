import { afterAll, beforeAll, expect, test } from "vitest";
import { openAgent } from "./open-agent.ts";
import { openWorld, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

test.each(["Codex", "Claude Code"] as const)(
  "what one writes goes along when %s goes on with what waits",
  async (engine) => {
    const { page, button, field, answer } = await openAgent(world, engine);
    await field.fill("!long 1200 100");
    await button("Send").tap();
    await answer.getByText("The moon pulls the sea").first().waitFor();
    await field.fill("Then the next: !long 3000 100");
    await page.locator(".composer-send[title='Queue next turn']").tap();
    await page.locator(".composer-queue li").waitFor();

    await button("Side chat").tap();
    const aside = page.getByRole("dialog", { name: "Side chat" });
    await aside.getByRole("textbox").fill("Is it late?");
    await aside.getByRole("button", { name: "Send" }).tap();
    await aside.getByText("Claude").or(aside.getByText("Codex")).first().waitFor();
    await aside.getByRole("textbox").fill("And how");
    await aside.getByRole("button", { name: "Collapse" }).tap();
    await field.fill("A long message");
    const names = await page.evaluateHandle(() => {
      const seen: string[] = [];
      const look = () => {
        const name = document.querySelector<HTMLElement>(".composer-send")?.title ?? "";
        if (seen.at(-1) !== name) seen.push(name);
      };
      new MutationObserver(look).observe(document.body, { subtree: true, childList: true, attributes: true });
      return seen;
    });

    await page.locator(".detail-turn").last().getByText("Then the next").waitFor();
    expect(await field.inputValue()).toBe("A long message");
    await page.locator(".composer-send[title='Queue next turn']").waitFor();
    expect(await names.jsonValue()).toEqual(["Queue next turn"]);
    await button("Expand side chat").tap();
    expect(await aside.getByRole("textbox").inputValue()).toBe("And how");
  },
);
