/*
 * Feeds successive states of a row through nextCourse and checks the phase after each of them.
 */
import { expect, test } from "vitest";
import { courseStart, type GuideCourse, nextCourse } from "./guide-course.ts";

const phasesOf = (rows: readonly (readonly [read: boolean, flagged: boolean])[]): readonly number[] => {
  let course: GuideCourse = courseStart;
  return rows.map(([read, flagged]) => {
    course = nextCourse(course, { read, flagged });
    return course.phase;
  });
};

test.each([true, false])("goes on when the row was changed and changed back, from read: %s", (read) => {
  // The first state only fills `wasRead`; each repeated one must leave the phase as it is.
  const rows = [read, read, !read, !read, read, read].map((isRead) => [isRead, false] as const);
  expect(phasesOf([...rows, [read, true], [!read, false]])).toEqual([0, 0, 1, 1, 2, 2, 3, 3]);
});

test("passes over the flag that a card has already", () => {
  // The flag is there from the start, yet phase 2 is still entered before the fourth state leads
  // on to 3.
  expect(phasesOf([true, false, true, true].map((read) => [read, true]))).toEqual([0, 1, 2, 3]);
});
