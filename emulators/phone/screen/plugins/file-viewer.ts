import { PluginFailure, requiredText } from "../../bridge/plugin-calls.ts";
import type { PhoneHost } from "../phone-host.ts";
import type { SystemBrowser } from "./system-browser.ts";

/** The phone's viewer is a tab; what it shows was saved on the server, whose address for it is the file's `uri`. */
export const installFileViewer = (host: PhoneHost, browser: SystemBrowser): void => {
  const view = async (uri: string): Promise<void> => {
    if (!URL.canParse(uri) || new URL(uri).hostname !== "files.localhost") throw new PluginFailure("No such file");
    await browser.openTab(uri);
  };
  host.addPlugin("FileDownloadBridge", {
    open: (options) => view(requiredText(options, "uri", "Missing uri")),
    openAttachment: async (options) => {
      const saved = (await host.callNative("FileDownloadBridge", "openAttachment", options)) as {
        readonly uri: string;
      };
      if (options.open === true) await view(saved.uri);
      return saved;
    },
  });
};
