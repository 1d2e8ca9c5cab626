/** What a newcomer does with one row: 0 changes whether it is read, 1 changes it back, 2 flags it. 3 explains the buttons. */
export type GuidePhase = 0 | 1 | 2 | 3;

export interface GuideCourse {
  readonly phase: GuidePhase;
  /** Whether the row was read at the start; null until it has been seen. */
  readonly wasRead: boolean | null;
}

export const courseStart: GuideCourse = { phase: 0, wasRead: null };

/** The same course while the row is not yet as the phase wants it. */
export const nextCourse = (
  course: GuideCourse,
  row: { readonly read?: boolean; readonly flagged: boolean },
): GuideCourse => {
  const { phase, wasRead } = course;
  const isRead = row.read === true;
  if (wasRead === null) return { phase, wasRead: isRead };
  if (phase === 0 && isRead !== wasRead) return { phase: 1, wasRead };
  if (phase === 1 && isRead === wasRead) return { phase: 2, wasRead };
  return phase === 2 && row.flagged ? { phase: 3, wasRead } : course;
};
