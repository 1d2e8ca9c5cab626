import type { FilePickers, PickerAnchor } from "#engine/platform/platform.ts";
import { decodeLargeBase64 } from "#engine/shared/bytes.ts";

export const pickerKinds = ["image", "camera", "video", "pdf", "file"] as const;
export type PickerKind = (typeof pickerKinds)[number];

/** Lets the user choose files; none when the choice is called off. An iPhone has pickers of its own for most kinds. */
export const openFilePicker = async (
  pickers: FilePickers | null,
  kind: PickerKind,
  forAgent: boolean,
): Promise<readonly File[]> => {
  if (!pickers || kind === "camera" || kind === "video") return chooseFiles(kind, forAgent);
  const picked =
    kind === "image"
      ? await pickers.media({
          allowVideo: forAgent,
          chinese: document.documentElement.lang.startsWith("zh"),
          ...(lastAnchor && { anchor: lastAnchor }),
        })
      : await pickers.files({ remoteFiles: forAgent, pdfOnly: kind === "pdf" });
  const files: File[] = [];
  for (const { name, type, data } of picked) files.push(new File([...(await decodeLargeBase64(data))], name, { type }));
  return files;
};

/** Where the iPhone's photo picker opens: at the control that was tapped last. */
let lastAnchor: PickerAnchor | null = null;

const rememberAnchor = ({ target }: Event): void => {
  const control = target instanceof Element ? target.closest("[data-ios-media-picker]") : null;
  if (!control) return;
  const { x, y, width, height } = control.getBoundingClientRect();
  lastAnchor = { x, y, width, height, viewportWidth: window.innerWidth };
};

// In the capture phase, since the control may stop the event.
globalThis.document?.addEventListener("pointerdown", rememberAnchor, { capture: true });

const imageTypes = ".jpg,.jpeg,.png,.webp,.gif,image/jpeg,image/png,image/webp,image/gif";
const pdfTypes = ".pdf,application/pdf";

const acceptedTypes: { readonly [Kind in PickerKind]: (forAgent: boolean) => string } = {
  image: (forAgent) => (forAgent ? `${imageTypes},video/*` : imageTypes),
  camera: () => "image/*",
  video: () => "video/*",
  pdf: () => pdfTypes,
  file: (forAgent) => (forAgent ? "" : `${imageTypes},${pdfTypes}`),
};

/** Some web views never tell that a choice was called off: then coming back to the page without one says it. */
const chooseFiles = (kind: PickerKind, forAgent: boolean): Promise<readonly File[]> =>
  new Promise((resolve) => {
    const input = document.createElement("input");
    const listening = new AbortController();
    const { signal } = listening;
    let wasAway = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const answer = (): void => {
      clearTimeout(timer);
      listening.abort();
      input.remove();
      resolve([...(input.files ?? [])]);
    };
    const leave = (): void => {
      wasAway = true;
    };
    const comeBack = (): void => {
      if (!wasAway || document.hidden) return;
      clearTimeout(timer);
      // The files come shortly after the focus.
      timer = setTimeout(answer, 300);
    };
    input.addEventListener("change", answer, { signal });
    input.addEventListener("cancel", answer, { signal });
    window.addEventListener("blur", leave, { signal });
    window.addEventListener("focus", comeBack, { signal });
    document.addEventListener("visibilitychange", () => (document.hidden ? leave() : comeBack()), { signal });

    input.type = "file";
    input.hidden = true;
    input.accept = acceptedTypes[kind](forAgent);
    if (kind === "camera" || kind === "video") input.setAttribute("capture", "environment");
    else input.multiple = true;
    document.body.append(input);
    input.click();
  });
