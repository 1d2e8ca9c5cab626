/** The layers, lowest first: each imports only from those listed before it. */
export const rooms = [
  "engine/shared",
  "engine/platform",
  "engine/language",
  "engine/theme",
  "engine/notices",
  "engine/models",
  "engine/store",
  "engine/backend",
  "engine/context",
  "engine/chat",
  "engine/remote",
  "engine/dictation",
  "engine/host",
  "ui/shared",
  "ui/store",
  "ui/canvas",
  "ui/agent",
  "ui/composer",
  "ui/settings",
  "ui/shell",
] as const;

/**
 * Where the engine's rules and tables stand that the interface may call, as patterns of file paths. From everywhere
 * else in the engine it takes types alone. What is pure calls only what is pure.
 */
export const purePlaces = [
  "engine/{shared,language,theme,notices,models}/**",
  "engine/store/records/**",
  "engine/context/media-placement/**",
  "engine/context/attachments/{agent-attachments,*-limits}.ts",
  "engine/remote/{commands,devices}/**",
  "engine/remote/relay/command-row.ts",
  "engine/dictation/*-{limits,models}.ts",
] as const;
