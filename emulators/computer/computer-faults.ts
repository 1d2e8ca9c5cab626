/** What goes wrong with a computer. */
export interface ComputerFaults {
  /** It neither hears nor says anything. */
  readonly isOffline: boolean;
  /** It is there, but takes no commands. */
  readonly isFrozen: boolean;
  /** It takes a command and lets so much time pass before it does it. */
  readonly delayMs: number;
  /** It does what it is told, but does not report the end to the relay. */
  readonly isSilent: boolean;
  /** It takes so many stops without heeding them. */
  readonly ignoredStops: number;
  /** It refuses every command with these words. */
  readonly refusal: string | null;
  /** Its agents are not connected until a phone has them prepared. */
  readonly isDisconnected: boolean;
  /** Its app is too old to name these fields in its report: "sideChat", "activeNodeIds", "assistantLength", … */
  readonly unknownFields: readonly string[];
  /** What it says wrongly about the files that it hands over. */
  readonly spoiledFiles: "digest" | "size" | "limit" | "key" | null;
  /** Its lists are strange: without titles, endless, with links that lead astray. */
  readonly isOdd: boolean;
  /**
   * When somebody wants to talk: its app is too old to answer, it refuses with or without a word, or the connection is lost
   * and nobody says so.
   */
  readonly voice: VoiceTrouble | null;
}

export const noFaults: ComputerFaults = {
  isOffline: false,
  isFrozen: false,
  delayMs: 0,
  isSilent: false,
  ignoredStops: 0,
  refusal: null,
  isDisconnected: false,
  unknownFields: [],
  spoiledFiles: null,
  isOdd: false,
  voice: null,
};

/** What goes wrong when somebody wants to talk. */
export const voiceTroubles = ["old", "refused", "wordless", "lost"] as const;
export type VoiceTrouble = (typeof voiceTroubles)[number];

/** For `delayMs`: the longest time that a timer can wait. */
export const never = 2 ** 31 - 1;
