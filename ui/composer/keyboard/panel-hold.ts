import { type ComposerHold, shareOfDrag } from "./pin.ts";
import { scrollIntoBand } from "./visible-band.ts";

/** In the detail panel the composer stays at the foot. It is scrolled to its field, and a drag makes its place taller. */
export const holdInPanel = (shell: HTMLElement, surface: HTMLElement): ComposerHold => {
  const host = shell.closest<HTMLElement>(".node-detail-composer");
  let heightBeforeDrag: number | undefined;
  return {
    keepVisible: (byHand) => {
      if (!byHand) scrollIntoBand(surface);
    },
    drag: (distance) => {
      const body = host?.closest(".node-detail")?.querySelector(".node-detail-scroll")?.parentElement;
      if (!host || !body) return;
      const { height } = host.getBoundingClientRect();
      heightBeforeDrag ??= height;
      const growth = shareOfDrag(distance, host, { up: body.offsetHeight, down: height - heightBeforeDrag });
      if (growth !== 0) Object.assign(host.style, { maxHeight: "none", height: `${height + growth}px` });
      host.scrollTop += distance - growth;
    },
    release: () => undefined,
    dispose: () => {
      if (host) Object.assign(host.style, { maxHeight: "", height: "" });
    },
  };
};
