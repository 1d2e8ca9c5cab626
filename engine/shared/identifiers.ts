/** Card providers that are not models but agents on the user's own computers. */
export const codexAgentProviderId = "__codex_agent__";
export const claudeCodeProviderId = "__claude_code__";

/** Their turns run on other computers, and do not end with the app. */
export const isAgentProvider = (providerId: string): boolean =>
  providerId === codexAgentProviderId || providerId === claudeCodeProviderId;

/** Versions 1 to 8 with the RFC 4122 variant, letters of either case. */
const uuidPattern = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

export const isUuid = (value: unknown): value is string => typeof value === "string" && uuidPattern.test(value);

/** A random UUID, version 4. */
export const newId = (): string => {
  // Missing in older web views and on pages without a secure context.
  if (typeof crypto.randomUUID === "function") return crypto.randomUUID();
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  bytes[6] = ((bytes[6] ?? 0) & 0x0f) | 0x40;
  bytes[8] = ((bytes[8] ?? 0) & 0x3f) | 0x80;
  const digits = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
};
