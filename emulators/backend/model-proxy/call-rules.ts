import { type Fields, fieldsOf, listOf, textOf } from "#emulators/models/read-json.ts";

/** Why a call cannot be billed to an account: it wants a tool that costs extra, or an option without a price. */
export const unbillable = (body: Fields): "HOSTED_TOOLS_UNAVAILABLE" | "UNMETERED_OPTION" | null => {
  if (listOf(body.tools).map(fieldsOf).some(isExtraTool)) return "HOSTED_TOOLS_UNAVAILABLE";
  const { candidateCount } = fieldsOf(body.generationConfig);
  const hasSeveral = [body.n, candidateCount].some((count) => typeof count === "number" && count > 1);
  const tier = textOf(body.service_tier);
  const isSpecial = tier !== "" && !["auto", "default", "standard_only"].includes(tier);
  return hasSeveral || isSpecial || body.background === true ? "UNMETERED_OPTION" : null;
};

const isExtraTool = (tool: Fields): boolean => {
  const type = textOf(tool.type);
  if (type) return !/^(?:function|custom$|web_search)/.test(type);
  // Gemini names its tools by field; Anthropic's own tools have no type but a schema.
  return (
    !tool.input_schema && Object.keys(tool).some((name) => !["functionDeclarations", "googleSearch"].includes(name))
  );
};

/** Compares versions such as "0.5.11"; a client that names none is older than all. */
export const isOlder = (version: string | null, than: string): boolean => {
  if (!version) return true;
  return new Intl.Collator("en", { numeric: true }).compare(version, than) < 0;
};
