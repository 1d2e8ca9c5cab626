import { clipUnits } from "#engine/shared/clip-text.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { type AgentActivity, activityKinds, activityStatuses } from "./device-records.ts";

const mostActivities = 50;

/** The newest activities, each in its bounds; undefined when there is no list. */
export const normalizeAgentActivities = (value: unknown): readonly AgentActivity[] | undefined =>
  Array.isArray(value) ? value.slice(-mostActivities).flatMap(readActivity) : undefined;

const readActivity = (value: unknown): readonly AgentActivity[] => {
  if (!isPlainObject(value)) return [];
  const { id, title, detail } = value;
  const kind = activityKinds.find((known) => known === value.kind);
  const status = activityStatuses.find((known) => known === value.status);
  if (typeof id !== "string" || typeof title !== "string" || !kind || !status) return [];
  return [
    {
      id: clipUnits(id, 200),
      kind,
      title: clipUnits(title, 300),
      status,
      ...(typeof detail === "string" && { detail: clipUnits(detail, 1_000) }),
    },
  ];
};
