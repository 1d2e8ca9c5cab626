import { type KeyboardAvoidance, shareOfDrag } from "./pin.ts";
import { scrollIntoBand } from "./visible-band.ts";

/** In the detail panel the composer stays at the foot. It is scrolled to its field, and a drag makes its place taller. */
export const avoidKeyboardInPanel = (shell: HTMLElement, surface: HTMLElement): KeyboardAvoidance => {
  const host = shell.closest<HTMLElement>(".node-detail-composer");
  let heightBeforeDrag: number | undefined;

  /** Without one, the place follows what is in it again. */
  const setHeight = (pixels: number | null): void => {
    if (!host) return;
    host.toggleAttribute("data-dragged", pixels !== null);
    host.style.height = pixels === null ? "" : `${pixels}px`;
    if (pixels === null) heightBeforeDrag = undefined;
  };

  return {
    keepVisible: (byHand) => {
      if (!byHand) scrollIntoBand(surface, surface.parentElement?.querySelector(".composer-live-input-actions"));
    },
    drag: (distance) => {
      const body = host?.closest(".node-detail")?.querySelector(".node-detail-scroll")?.parentElement;
      if (!host || !body) return;
      const { height } = host.getBoundingClientRect();
      heightBeforeDrag ??= height;
      const growth = shareOfDrag(distance, host, { up: body.offsetHeight, down: height - heightBeforeDrag });
      setHeight(height + growth > heightBeforeDrag + 0.5 ? height + growth : null);
      host.scrollTop += distance - growth;
    },
    release: () => undefined,
    dispose: () => setHeight(null),
  };
};
