import type { Platform } from "#engine/platform/platform.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { newId } from "#engine/shared/identifiers.ts";

type BackgroundPlatform = Pick<Platform, "chatBackground">;

/** Lets the phone's app work on in the background until the returned function is called; more calls do nothing. */
export const beginBackgroundLease = async ({ chatBackground }: BackgroundPlatform): Promise<() => void> => {
  if (!chatBackground) return () => undefined;
  const id = newId();
  await chatBackground.begin(id);
  let open = true;
  return () => {
    if (open) void attemptAction("停止聊天后台服务", () => chatBackground.end(id));
    open = false;
  };
};

/** Does the work in the background too, as far as the phone allows it. */
export const whileAwake = async <Result>(
  platform: BackgroundPlatform,
  work: () => Promise<Result>,
): Promise<Result> => {
  const lease = beginBackgroundLease(platform).catch(() => null);
  try {
    return await work();
  } finally {
    void lease.then((endLease) => endLease?.());
  }
};
