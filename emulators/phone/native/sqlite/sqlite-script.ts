import type { PhonePlatform } from "../../bridge/plugin-calls.ts";

/** The statements that a phone's plugin really runs when it is handed a script. */
export const scriptStatements = (script: string, platform: PhonePlatform): readonly string[] =>
  platform === "android" ? androidStatements(script) : [iosScript(script)];

/**
 * Android cuts a script where a semicolon ends a line, and of each part only the first statement takes effect. It drops
 * everything behind "--", also inside a text.
 */
const androidStatements = (script: string): readonly string[] => {
  const parts: string[] = [];
  for (const part of script.replaceAll("end;", "END;").split(";\n")) {
    const trimmed = part.trim();
    const trigger = trimmed === "END" ? parts.pop() : undefined;
    parts.push(trigger === undefined ? trimmed : `${trigger}; END`);
  }
  return parts.map(onOneLine).filter((part) => part !== "");
};

const onOneLine = (part: string): string =>
  part
    .split("\n")
    .map((line) => line.trim().replace(/--.*$/, ""))
    .filter((line) => line !== "")
    .join(" ");

/** iOS runs the script as a whole. Once it deletes anything, lines run together and the rest behind the last semicolon is lost. */
const iosScript = (script: string): string => {
  if (!/delete from/i.test(script)) return script;
  const lines = script.split("\n").map((line) => line.trim());
  return lines.join("").split(";").slice(0, -1).join(";");
};
