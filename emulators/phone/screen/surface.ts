/** What the phone itself draws over the app: few, quiet things, out of reach of the page's styles. */
export interface Surface {
  /** Covers the app until pressed. */
  cover(text: string, onPress: () => void): () => void;
  /** A bar with one action; the other button closes it. */
  bar(text: string, action: string, onAction: () => void, onClose: () => void): void;
  /** A notification at the top. It leaves by itself, or by the function answered. */
  banner(title: string, body: string, onPress: () => void): () => void;
}

const bannerMs = 6_000;

/**
 * One element with a shadow root holds all that is shown. It spans the window yet ignores the
 * pointer, and only the boxes drawn inside it take presses, so the app stays usable around them.
 * It joins the document with the first `show`.
 */
export const createSurface = (): Surface => {
  const host = document.createElement("emulated-phone");
  const root = host.attachShadow({ mode: "open" });
  const style = document.createElement("style");
  style.textContent = styles;
  root.append(style);

  // Answers a function that removes just this box. Calling it again does nothing, which lets a
  // press and a timer share it. Appending the host when it is already in place only moves it to
  // the end of the root element.
  const show = (className: string, ...children: readonly HTMLElement[]): (() => void) => {
    const element = document.createElement("div");
    element.className = className;
    element.append(...children);
    root.append(element);
    // A page may replace everything below its root element.
    document.documentElement.append(host);
    return () => element.remove();
  };

  return {
    cover: (text, onPress) => {
      // `hide` is declared further down, which works because this handler runs only on a press,
      // after `show` has returned.
      const button = buttonOf(text, () => {
        hide();
        onPress();
      });
      const hide = show("cover", button);
      return hide;
    },
    bar: (text, action, onAction, onClose) => {
      const label = document.createElement("span");
      label.textContent = text;
      // Wraps either action so that the bar is gone before the callback runs.
      const closing = (then: () => void) => () => {
        hide();
        then();
      };
      const hide = show("bar", label, buttonOf(action, closing(onAction)), buttonOf("Close", closing(onClose)));
    },
    banner: (title, body, onPress) => {
      const button = buttonOf("", () => {
        hide();
        onPress();
      });
      const heading = document.createElement("strong");
      heading.textContent = title;
      // The body goes in as a text node, so markup in a message appears literally.
      button.append(heading, body);
      const hide = show("banner", button);
      // A press does not stop this timer; its later call finds the box already removed.
      setTimeout(hide, bannerMs);
      return hide;
    },
  };
};

const buttonOf = (text: string, onPress: () => void): HTMLButtonElement => {
  const button = document.createElement("button");
  button.type = "button";
  button.textContent = text;
  button.addEventListener("click", onPress);
  return button;
};

/**
 * `all: unset` also drops the browser's focus outline, so the rule after it draws one again for
 * keyboard users. `pre-line` keeps the line breaks of a banner's body.
 */
const styles = `
  :host { position: fixed; inset: 0; z-index: 2147483647; pointer-events: none; font: 15px/1.4 system-ui, sans-serif; }
  div { pointer-events: auto; color: #f4f4f5; background: #18181bf2; }
  button { all: unset; cursor: pointer; }
  button:focus-visible { outline: 2px solid #a1a1aa; outline-offset: 2px; }
  .cover { position: absolute; inset: 0; display: grid; }
  .cover button { display: grid; place-items: center; padding: 24px; text-align: center; text-wrap: balance; color: #a1a1aa; }
  .bar, .banner { position: absolute; inset-inline: 12px; max-width: 480px; margin-inline: auto; border-radius: 14px; box-shadow: 0 8px 30px #0006; }
  .bar { bottom: 12px; display: flex; gap: 16px; padding: 12px 16px; }
  .bar span { flex: 1; overflow-wrap: anywhere; }
  .bar button { font-weight: 600; }
  .bar button:last-child { font-weight: 400; color: #a1a1aa; }
  .banner { top: 12px; }
  .banner button { display: block; padding: 12px 16px; white-space: pre-line; }
  .banner strong { display: block; }
`;
