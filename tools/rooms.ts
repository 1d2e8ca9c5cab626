/** The floors of the house: a room imports only from rooms above it in this list. */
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

/** Rooms of the engine whose functions the interface may call. Of all others it takes types alone. */
export const pureRooms = [
  "engine/shared",
  "engine/language",
  "engine/theme",
  "engine/notices",
  "engine/models",
] as const;
