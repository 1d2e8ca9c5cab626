/*
 * Starts a virtual screen, then a WebDriver server on it, then a browser session, and hands out
 * the page with one close for all three. Each step needs the one before, and each registers its
 * own clean-up as soon as it runs.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:net";
import type { Readable } from "node:stream";
import { hasWebKit } from "../../tools/find-browsers.ts";
import { WebDriverPage, waitFor } from "./webdriver-page.ts";

export interface WebKit {
  readonly page: WebDriverPage;
  close(): Promise<void>;
}

/** The WebKit of this machine, on a screen that nobody sees. What its page has stored is gone when it closes. */
export const openWebKit = async (): Promise<WebKit> => {
  if (!hasWebKit()) throw new Error('No WebKit found. On Debian, "npm test" installs one.');
  // If a later step throws, leaving the function disposes of whatever has been started by then.
  await using started = new AsyncDisposableStack();
  // Xvfb chooses a free display number itself and writes it to descriptor 3, the fourth entry of
  // stdio.
  const screen = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1400x1400x24", "-nolisten", "tcp"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  started.defer(() => end(screen));
  const [display] = await once(screen.stdio[3] as Readable, "data");

  const port = await freePort();
  const env = {
    ...process.env,
    DISPLAY: `:${String(display).trim()}`,
    GDK_BACKEND: "x11",
    LIBGL_ALWAYS_SOFTWARE: "1",
    DBUS_SESSION_BUS_ADDRESS: "disabled:",
    LANG: "en_US.UTF-8",
    LANGUAGE: "en_US",
    // Its sandbox does not start for root.
    ...(process.getuid?.() === 0 && { WEBKIT_DISABLE_SANDBOX_THIS_IS_DANGEROUS: "1" }),
  };
  const driver = spawn("WebKitWebDriver", [`--port=${port}`], { stdio: "ignore", env });
  started.defer(() => end(driver));
  const address = `http://127.0.0.1:${port}`;
  // A refused connection becomes null, which makes waitFor look again until the driver answers.
  await waitFor(() => fetch(`${address}/status`).catch(() => null), "WebKitWebDriver");

  const args = ["--automation", "--javascript-can-open-windows-automatically=true"];
  const page = await WebDriverPage.open(address, { "webkitgtk:browserOptions": { args } });
  started.defer(() => page.close());
  // Moves the clean-up out of this scope, so returning does not close the browser. It runs in
  // reverse: page, driver, screen.
  const running = started.move();
  return { page, close: () => running.disposeAsync() };
};

const end = async (child: ChildProcess): Promise<void> => {
  // Waits for the exit only if the child still ran and took the signal; otherwise the event might
  // never come.
  if (child.exitCode === null && child.kill()) await once(child, "exit");
};

const freePort = async (): Promise<number> => {
  // Port 0 makes the system choose; the number is read before closing, which frees it for the
  // driver.
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const address = server.address();
  server.close();
  await once(server, "close");
  return typeof address === "object" && address ? address.port : 0;
};
