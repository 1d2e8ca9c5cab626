/*
 * Checks that notification ids wrap to 0 after 1,999,999,999.
 */
import { expect, test } from "vitest";
import { notificationIds } from "./system-notification.ts";

test("ids start again before they leave what a phone can count", () => {
  // The start is first reduced to 1,999,999,998.
  const nextId = notificationIds(3_999_999_998);
  expect([nextId(), nextId(), nextId()]).toEqual([1_999_999_999, 0, 1]);
});
