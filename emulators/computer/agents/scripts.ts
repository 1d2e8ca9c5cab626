import type { Agent } from "./agent.ts";

/** What an emulated agent does with a message. It understands nothing, but what it does is real. */
export const answerMessage = async (agent: Agent): Promise<void> => {
  const { turn, place } = agent;
  await agent.pause(place.pace.firstMs);
  await agent.think("An emulated agent does not think. It looks at the folder and tells what it can show.");
  const files = await agent.act("command", `ls ${place.directory}`, async () =>
    (await place.home.list(place.directory)).map(({ name }) => name).join("\n"),
  );
  await agent.say(`You wrote: “${turn.userMessage.slice(0, 200)}”`);
  await agent.say(`The folder \`${place.directory}\` holds:\n\n\`\`\`\n${files}\n\`\`\``);
  await agent.say("*This agent is emulated.*");
};
