/*
 * Answers the app's two attachment pickers with the browser's own file chooser: the plugin options
 * become an `accept` filter, and the chosen files come back as name, type and base64 text. The
 * answer waits until all files are read, and one failed read rejects the whole pick.
 */
import type { PluginOptions } from "../../bridge/plugin-calls.ts";
import type { PluginBridge } from "../plugin-bridge.ts";

/** The pickers of an iPhone, as file choosers of this browser. A choice called off returns no files. */
export const installFilePickers = (bridge: PluginBridge): void => {
  bridge.addPlugin("AttachmentMediaPicker", {
    pick: (options) => pickFiles(options.allowVideo === true ? "image/*,video/*" : "image/*"),
  });
  bridge.addPlugin("AttachmentFilePicker", { pick: (options) => pickFiles(fileTypes(options)) });
};

/**
 * `pdfOnly` wins when both options are true.
 */
const fileTypes = ({ pdfOnly, remoteFiles }: PluginOptions): string => {
  if (pdfOnly === true) return ".pdf,application/pdf";
  return remoteFiles === true ? "" : "image/*,.pdf,application/pdf";
};

const pickFiles = async (accept: string): Promise<{ readonly files: readonly unknown[] }> => {
  const input = document.createElement("input");
  Object.assign(input, { type: "file", multiple: true, accept, hidden: true });
  document.documentElement.append(input);
  const chosen = await new Promise<readonly File[]>((done) => {
    input.addEventListener("change", () => done([...(input.files ?? [])]));
    // Without this the promise would stay pending after a cancelled choice, and the hidden input
    // would stay in the page.
    input.addEventListener("cancel", () => done([]));
    input.click();
  });
  input.remove();
  return { files: await Promise.all(chosen.map(describeFile)) };
};

const describeFile = async (file: File): Promise<unknown> => ({
  name: file.name,
  type: file.type,
  data: await base64Of(file),
});

const base64Of = (file: File): Promise<string> =>
  new Promise((done, failed) => {
    const reader = new FileReader();
    // Strips a prefix such as `data:image/png;base64,` up to the first comma, which leaves bare
    // base64.
    reader.onload = () => done(String(reader.result).replace(/^[^,]*,/, ""));
    reader.onerror = () => failed(reader.error);
    reader.readAsDataURL(file);
  });
