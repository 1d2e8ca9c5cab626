import { writeFile } from "node:fs/promises";
import { setTimeout } from "node:timers/promises";

/** The driver's name for an element of the page. */
const elementKey = "element-6066-11e4-a52e-4f735466cecf";
type DrivenElement = Readonly<Record<typeof elementKey, string>>;

/** What is waited for may take long on a busy machine. */
const patienceMs = 120_000;

/** A browser's page, worked through the W3C protocol for it as a person would: with a mouse, a wheel and keys. */
export class DrivenPage {
  readonly #session: string;

  constructor(session: string) {
    this.#session = session;
  }

  static async open(driver: string, capabilities: object): Promise<DrivenPage> {
    const body = { capabilities: { alwaysMatch: { ...capabilities, timeouts: { script: patienceMs } } } };
    const { sessionId } = await callDriver<{ sessionId: string }>("POST", `${driver}/session`, body);
    return new DrivenPage(`${driver}/session/${sessionId}`);
  }

  async goto(url: string): Promise<void> {
    await this.#call("POST", "/url", { url });
  }

  /** The window's size, with what the browser needs of it for itself. */
  async resize(width: number, height: number): Promise<void> {
    await this.#call("POST", "/window/rect", { width, height });
  }

  /** Runs the function in the page, which sees nothing of what surrounds it here, and waits for its result. */
  async evaluate<Given extends readonly unknown[], Result>(
    run: (...given: Given) => Result,
    ...given: Given
  ): Promise<Awaited<Result>> {
    return await this.#call("POST", "/execute/sync", { script: `return (${run})(...arguments)`, args: given });
  }

  /** Waits for an element that fits the selector and has these words in its name or text. */
  see(selector: string, words = ""): Promise<DrivenElement> {
    return this.#find(selector, words, false);
  }

  /** Clicks in the middle of such an element, once it can be hit. */
  async press(selector: string, words = ""): Promise<void> {
    const { [elementKey]: id } = await this.#find(selector, words, true);
    await this.#call("POST", `/element/${id}/click`, {});
  }

  /** Into whatever has the focus. */
  async type(text: string): Promise<void> {
    const keys = [...text].flatMap((value) => ["keyDown", "keyUp"].map((type) => ({ type, value })));
    await this.#call("POST", "/actions", { actions: [{ type: "key", id: "keys", actions: keys }] });
  }

  /** Turns the wheel over the element. */
  async scroll(selector: string, pixelsDown: number): Promise<void> {
    const origin = await this.see(selector);
    const turn = { type: "scroll", x: 0, y: 0, deltaX: 0, deltaY: pixelsDown, origin };
    await this.#call("POST", "/actions", { actions: [{ type: "wheel", id: "wheel", actions: [turn] }] });
  }

  /** Does the work in the window that has opened beside this one, and comes back when that one has closed. */
  async inNewWindow(work: () => Promise<void>): Promise<void> {
    const own = await this.#call<string>("GET", "/window");
    const findOther = async () =>
      (await this.#call<readonly string[]>("GET", "/window/handles")).find((handle) => handle !== own);
    await this.#call("POST", "/window", { handle: await until(findOther, "a new window") });
    await work();
    await until(async () => !(await findOther()), "the end of the new window");
    await this.#call("POST", "/window", { handle: own });
  }

  /** Writes what is on screen to a PNG file. */
  async screenshot(file: string): Promise<void> {
    await writeFile(file, await this.#call<string>("GET", "/screenshot"), "base64");
  }

  async close(): Promise<void> {
    await callDriver("DELETE", this.#session);
  }

  #find(...given: Parameters<typeof findElement>): Promise<DrivenElement> {
    const script = { script: `return (${findElement})(...arguments)`, args: given };
    return until(() => this.#call<DrivenElement | null>("POST", "/execute/sync", script), given.join(" "));
  }

  #call<Value>(method: string, path: string, body?: object): Promise<Value> {
    return callDriver(method, this.#session + path, body);
  }
}

/** Runs in the page. What is to be hit must be at rest, with nothing over it. */
const findElement = async (selector: string, words: string, toBeHit: boolean): Promise<Element | null> => {
  const found = [...document.querySelectorAll(selector)].find(
    (element) =>
      (element.getAttribute("aria-label") ?? element.textContent ?? "").includes(words) &&
      element.checkVisibility({ visibilityProperty: true }),
  );
  if (!found || !toBeHit) return found ?? null;
  found.scrollIntoView({ block: "nearest" });
  const { x, y, width, height } = found.getBoundingClientRect();
  await new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted)));
  const later = found.getBoundingClientRect();
  const isHit = found.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  return isHit && later.x === x && later.y === y ? found : null;
};

export const until = async <Value>(look: () => Promise<Value>, wanted: string): Promise<NonNullable<Value>> => {
  const end = Date.now() + patienceMs;
  while (Date.now() < end) {
    const found = await look();
    if (found) return found;
    await setTimeout(50);
  }
  throw new Error(`Waited in vain for ${wanted}`);
};

const callDriver = async <Value>(method: string, url: string, body?: object): Promise<Value> => {
  const answer = await fetch(url, { method, ...(body && { body: JSON.stringify(body) }) });
  const { value } = await answer.json();
  if (!answer.ok) throw new Error(`${value.error}: ${value.message}`);
  return value;
};
