import { writeFile } from "node:fs/promises";
import { setTimeout } from "node:timers/promises";

/** The key under which WebDriver names an element of the page. */
const elementKey = "element-6066-11e4-a52e-4f735466cecf";
type ElementReference = Readonly<Record<typeof elementKey, string>>;

/** Ends what hangs; a busy machine may be slow. */
const timeoutMs = 240_000;

/** A page in a browser that is controlled over WebDriver, with mouse, wheel and keys. */
export class WebDriverPage {
  readonly #session: string;

  private constructor(session: string) {
    this.#session = session;
  }

  static async open(driver: string, capabilities: object): Promise<WebDriverPage> {
    const body = { capabilities: { alwaysMatch: { ...capabilities, timeouts: { script: timeoutMs } } } };
    const { sessionId } = await callDriver<{ sessionId: string }>("POST", `${driver}/session`, body);
    return new WebDriverPage(`${driver}/session/${sessionId}`);
  }

  async goto(url: string): Promise<void> {
    await this.#call("POST", "/url", { url });
  }

  /** Sets the size of the window, its title bar included. */
  async resize(width: number, height: number): Promise<void> {
    await this.#call("POST", "/window/rect", { width, height });
  }

  /** Runs the function in the page, where it can use nothing of the file it stands in, and returns its result. */
  async evaluate<Given extends readonly unknown[], Result>(
    run: (...given: Given) => Result,
    ...given: Given
  ): Promise<Awaited<Result>> {
    return await this.#call("POST", "/execute/sync", { script: `return (${run})(...arguments)`, args: given });
  }

  /** Waits for a visible element that matches the selector and has this text in its label or content. */
  waitFor(selector: string, text = ""): Promise<ElementReference> {
    return this.#find(selector, text, false);
  }

  /** Clicks in the middle of such an element. */
  async click(selector: string, text = ""): Promise<void> {
    const { [elementKey]: id } = await this.#find(selector, text, true);
    await this.#call("POST", `/element/${id}/click`, {});
  }

  /** Types into whatever has the focus. */
  async type(text: string): Promise<void> {
    const keys = [...text].flatMap((value) => ["keyDown", "keyUp"].map((type) => ({ type, value })));
    await this.#call("POST", "/actions", { actions: [{ type: "key", id: "keys", actions: keys }] });
  }

  /** Turns the wheel over the element. */
  async scroll(selector: string, pixelsDown: number): Promise<void> {
    const origin = await this.waitFor(selector);
    const turn = { type: "scroll", x: 0, y: 0, deltaX: 0, deltaY: pixelsDown, origin };
    await this.#call("POST", "/actions", { actions: [{ type: "wheel", id: "wheel", actions: [turn] }] });
  }

  /** Works in the window that opens beside this one, and returns when that one has closed. */
  async inPopup(work: () => Promise<void>): Promise<void> {
    const own = await this.#call<string>("GET", "/window");
    const findPopup = async () =>
      (await this.#call<readonly string[]>("GET", "/window/handles")).find((handle) => handle !== own);
    await this.#call("POST", "/window", { handle: await waitFor(findPopup, "a popup") });
    await work();
    await waitFor(async () => !(await findPopup()), "the popup to close");
    await this.#call("POST", "/window", { handle: own });
  }

  /** Writes a PNG file. */
  async screenshot(file: string): Promise<void> {
    await writeFile(file, await this.#call<string>("GET", "/screenshot"), "base64");
  }

  async close(): Promise<void> {
    await callDriver("DELETE", this.#session);
  }

  #find(...given: Parameters<typeof findElement>): Promise<ElementReference> {
    const script = { script: `return (${findElement})(...arguments)`, args: given };
    return waitFor(() => this.#call<ElementReference | null>("POST", "/execute/sync", script), given.join(" "));
  }

  #call<Value>(method: string, path: string, body?: object): Promise<Value> {
    return callDriver(method, this.#session + path, body);
  }
}

/** Runs in the page. What is to be clicked must also be at rest, uncovered and enabled. */
const findElement = async (selector: string, text: string, toClick: boolean): Promise<Element | null> => {
  const found = [...document.querySelectorAll(selector)].find(
    (element) =>
      (element.getAttribute("aria-label") ?? element.textContent ?? "").includes(text) &&
      element.checkVisibility({ visibilityProperty: true }),
  );
  if (!found || !toClick) return found ?? null;
  if (found.matches(":disabled, [aria-disabled=true]")) return null;
  found.scrollIntoView({ block: "nearest" });
  const { x, y, width, height } = found.getBoundingClientRect();
  await new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted)));
  const later = found.getBoundingClientRect();
  const isOnTop = found.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  return isOnTop && later.x === x && later.y === y ? found : null;
};

/** Looks again and again until there is something. */
export const waitFor = async <Value>(look: () => Promise<Value>, name: string): Promise<NonNullable<Value>> => {
  const end = Date.now() + timeoutMs;
  while (Date.now() < end) {
    const found = await look();
    if (found) return found;
    await setTimeout(50);
  }
  throw new Error(`Timed out waiting for ${name}`);
};

const callDriver = async <Value>(method: string, url: string, body?: object): Promise<Value> => {
  const response = await fetch(url, { method, ...(body && { body: JSON.stringify(body) }) });
  const { value } = await response.json();
  if (!response.ok) throw new Error(`${value.error}: ${value.message}`);
  return value;
};
