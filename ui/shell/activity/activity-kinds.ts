/** What the buttons of the activity list lead to, in their order. */
export const activityKinds = ["running", "unread", "flagged"] as const;
export type ActivityKind = (typeof activityKinds)[number];

export const jumpTexts: Readonly<Record<ActivityKind, readonly [chinese: string, english: string]>> = {
  running: ["下一条进行中", "Next in progress"],
  unread: ["下一条未读", "Next unread"],
  flagged: ["下一条标记", "Next flagged"],
};
