import { type MouseEvent, useId, useLayoutEffect, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useEscape } from "#ui/shared/use-escape.ts";
import { setSettingsOpen } from "#ui/store/app-store.ts";
import { TitleBar } from "./controls/title-bar.tsx";
import { AppearanceSection } from "./sections/appearance-section.tsx";
import { ChatSection } from "./sections/chat-section.tsx";
import { GlobalSection } from "./sections/global-section.tsx";
import "./settings-panel.css";

/** The account's settings. A plain layer and no modal `dialog`, since confirmations and the banner must lie above it. */
export const SettingsPanel = () => {
  const { t } = useLanguage();
  const titleId = useId();
  const panel = useRef<HTMLElement>(null);
  useLayoutEffect(() => borrowFocus(panel.current), []);
  useEscape("panel", ({ target }) => {
    // A key that slipped must not take a half-written text with it.
    if (!(target instanceof Element && target.matches(".text-field"))) close();
  });

  const tabStop = (index: number) => [...(panel.current?.querySelectorAll<HTMLElement>(controls) ?? [])].at(index);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: for keys there is Escape
    <div className="settings-layer" onMouseDown={closeFromBackdrop}>
      <TabTurn to={() => tabStop(-1)} />
      <section
        ref={panel}
        className="settings-panel"
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
      >
        <TitleBar id={titleId} title={t("设置", "Settings")} onClose={close} />
        <div className="settings-body">
          <AppearanceSection />
          <ChatSection />
          <GlobalSection />
        </div>
      </section>
      <TabTurn to={() => tabStop(0)} />
    </div>
  );
};

const close = (): void => setSettingsOpen(false);

const closeFromBackdrop = (event: MouseEvent): void => {
  if (event.target !== event.currentTarget) return;
  // Or the press would take the focus from whoever gets it back.
  event.preventDefault();
  close();
};

/** Until the answered function is called. */
const borrowFocus = (panel: HTMLElement | null): (() => void) => {
  const opener = document.activeElement;
  panel?.focus({ preventScroll: true });
  return () => {
    if (opener instanceof HTMLButtonElement) opener.focus({ preventScroll: true });
  };
};

const controls = ":is(button, input, select, textarea):enabled";

/** Stands at either end of the panel, and sends a Tab that would leave it round to the other. */
const TabTurn = ({ to }: { readonly to: () => HTMLElement | undefined }) => (
  // biome-ignore lint/a11y/noNoninteractiveTabindex lint/a11y/noStaticElementInteractions: the focus never rests here
  <span tabIndex={0} onFocus={() => to()?.focus()} />
);
