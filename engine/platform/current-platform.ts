import { Capacitor } from "@capacitor/core";
import { createBrowserPlatform } from "./browser-platform.ts";
import { createNativePlatform } from "./native/native-platform.ts";
import type { Platform } from "./platform.ts";

const name = Capacitor.getPlatform();

/** What the app runs on, as the native bridge says. Only the start-up takes it from here and hands it on. */
export const currentPlatform: Platform =
  name === "ios" || name === "android" ? createNativePlatform(name) : createBrowserPlatform();
