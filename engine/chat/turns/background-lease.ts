import type { Platform } from "#engine/platform/platform.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { newId } from "#engine/shared/identifiers.ts";

/** Lets the phone's app work on in the background until the returned function is called; more calls do nothing. */
export const beginBackgroundLease = async ({
  chatBackground,
}: Pick<Platform, "chatBackground">): Promise<() => void> => {
  if (!chatBackground) return () => undefined;
  const id = newId();
  await chatBackground.begin(id);
  let open = true;
  return () => {
    if (open) void attemptAction("停止聊天后台服务", () => chatBackground.end(id));
    open = false;
  };
};
