import { writeFile } from "node:fs/promises";
import { PATIENCE_MS } from "#core/common/testing/patience.ts";
import { type KeyStroke, keyStroke } from "./keys.ts";
import { waitUntil } from "./waiting.ts";

/** What a person looks for: a piece of text, or a control by its role and name as a screen reader tells them. */
export type Target = string | { role: string; name?: string | RegExp; nth?: number };
export interface Spot {
  x: number;
  y: number;
}
export type Command = <T = unknown>(method: string, params?: object) => Promise<T>;

interface AccessibleNode {
  ignored: boolean;
  backendDOMNodeId?: number;
  name?: { value?: string };
}
interface EvaluateAnswer {
  result: { value?: unknown; objectId?: string };
  exceptionDetails?: { text: string; exception?: { description?: string } };
}

/** Finds the innermost visible element with this text; an exact match wins over a longer text that holds it. */
const FIND_TEXT = `(text) => {
  const shown = (element) => element.checkVisibility({ visibilityProperty: true, opacityProperty: true });
  const clean = (element) => element.textContent.replace(/\\s+/g, " ").trim();
  const all = [...document.querySelectorAll("body *:not(script, style)")].reverse().filter(shown);
  return all.find((element) => clean(element) === text) ?? all.find((element) => clean(element).includes(text)) ?? null;
}`;

/** The element's middle, when a press there reaches it; otherwise nothing. */
const REACHABLE_MIDDLE = `function () {
  this.scrollIntoView({ block: "nearest", inline: "nearest", behavior: "instant" });
  const box = this.getBoundingClientRect();
  const x = box.x + box.width / 2, y = box.y + box.height / 2;
  const hit = this.getRootNode().elementFromPoint(x, y);
  const reached = hit && (this.contains(hit) || hit.contains(this) || hit.closest("label")?.control === this);
  return box.width > 0 && !this.disabled && this.ariaDisabled !== "true" && reached ? { x, y } : null;
}`;

/** One window of a running application, used as a person uses it. Every wait has an end. */
export class DrivenWindow {
  constructor(
    readonly id: number,
    private readonly command: Command,
  ) {}

  /** The value of an expression, or of a function called in the page with these arguments. */
  async evaluate<T, A extends unknown[] = []>(
    script: string | ((...args: A) => T),
    ...args: A
  ): Promise<Awaited<T>> {
    const call = `(${script})(${args.map((arg) => JSON.stringify(arg)).join(",")})`;
    const answer = await this.command<EvaluateAnswer>("Runtime.evaluate", {
      expression: typeof script === "string" ? script : call,
      awaitPromise: true,
      returnByValue: true,
    });
    const { exceptionDetails: failure } = answer;
    if (failure) throw new Error(failure.exception?.description ?? failure.text);
    return answer.result.value as Awaited<T>;
  }

  /** Waits until the page's answer is true, or anything but empty. */
  waitFor<T, A extends unknown[] = []>(
    what: string,
    script: string | ((...args: A) => T),
    ...args: A
  ): Promise<unknown> {
    return waitUntil(what, () => this.evaluate(script, ...args));
  }

  /** Everything the page says, as one text. */
  text(): Promise<string> {
    return this.evaluate<string>("document.body.innerText");
  }

  async waitForText(text: string, patienceMs = PATIENCE_MS): Promise<void> {
    await waitUntil(`the text "${text}"`, async () => (await this.text()).includes(text), patienceMs);
  }

  /** Whether it is there right now. */
  async has(target: Target): Promise<boolean> {
    return (await this.find(target)) !== undefined;
  }

  async click(target: Target, patienceMs = PATIENCE_MS): Promise<void> {
    const spot = await this.locate(target, patienceMs);
    await this.mouse("mousePressed", spot);
    await this.mouse("mouseReleased", spot).catch((error: Error) => {
      // A button that closes its window may do so before Chromium has answered.
      if (!error.message.endsWith("The window was closed.")) throw error;
    });
  }

  /** `between` is awaited after the first press, for what the page may do before the second. */
  async doubleClick(target: Target, between?: () => Promise<unknown>): Promise<void> {
    const spot = await this.locate(target);
    for (const clickCount of [1, 2]) {
      if (clickCount === 2) await between?.();
      await this.mouse("mousePressed", spot, clickCount);
      await this.mouse("mouseReleased", spot, clickCount);
    }
  }

  async hover(target: Target): Promise<void> {
    await this.mouse("mouseMoved", await this.locate(target));
  }

  /** Presses at one spot, moves to the other in steps and lets go there. */
  async drag(from: Spot, to: Spot, steps = 8): Promise<void> {
    await this.mouse("mouseMoved", from);
    await this.mouse("mousePressed", from);
    for (let step = 1; step <= steps; step++) {
      const part = step / steps;
      const spot = { x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part };
      // A slider only follows a button that is held.
      await this.command("Input.dispatchMouseEvent", { type: "mouseMoved", button: "left", ...spot });
    }
    await this.mouse("mouseReleased", to);
  }

  /** The middle of what a press would reach; waits until it is there, enabled and uncovered. */
  async locate(target: Target, patienceMs = PATIENCE_MS): Promise<Spot> {
    return waitUntil(
      `${describe(target)} to be pressed`,
      async () => {
        const objectId = await this.find(target);
        return objectId ? this.callOn<Spot | null>(objectId, REACHABLE_MIDDLE) : undefined;
      },
      patienceMs,
    );
  }

  /** Types into whatever has the keyboard. */
  async type(text: string): Promise<void> {
    for (const character of text) await this.stroke(keyStroke(character === " " ? "Space" : character));
  }

  /** As `type`, but all at once and without keys. */
  async insert(text: string): Promise<void> {
    await this.command("Input.insertText", { text });
  }

  /** Replaces what a field holds. */
  async fill(target: Target, text: string): Promise<void> {
    await this.click(target);
    await this.press("Control+A");
    if (text) await this.type(text);
    else await this.press("Delete");
  }

  /** Presses a key or a shortcut: "Enter", "Control+Shift+Z". */
  async press(keys: string): Promise<void> {
    await this.stroke(keyStroke(keys));
  }

  /** Keeps a key down until it has repeated so many times. */
  async hold(keys: string, times: number): Promise<void> {
    await this.stroke(keyStroke(keys), times);
  }

  /** A PNG of what the page shows, also written to `path` when one is given. */
  async screenshot(path?: string): Promise<Buffer> {
    const { data } = await this.command<{ data: string }>("Page.captureScreenshot", {
      format: "png",
      optimizeForSpeed: true,
    });
    const picture = Buffer.from(data, "base64");
    if (path) await writeFile(path, picture);
    return picture;
  }

  /** Lays the page out as in a window of this size, whatever the display offers. */
  async resize(width: number, height: number): Promise<void> {
    await this.command("Emulation.setDeviceMetricsOverride", {
      width,
      height,
      deviceScaleFactor: 1,
      mobile: false,
    });
  }

  /** Draws and takes keys as if it were in front, whichever window is. */
  async stayInFront(): Promise<void> {
    await this.command("Emulation.setFocusEmulationEnabled", { enabled: true });
  }

  /** As the system's setting of that name does. */
  async reduceMotion(): Promise<void> {
    const features = [{ name: "prefers-reduced-motion", value: "reduce" }];
    await this.command("Emulation.setEmulatedMedia", { features });
  }

  /** As its close button does. */
  async close(): Promise<void> {
    // The page may be gone before it has answered.
    await this.command("Page.close").catch(() => {});
  }

  /** As its own buttons and the task bar do: the application is not told. */
  async setState(windowState: "minimized" | "normal"): Promise<void> {
    const { windowId } = await this.command<{ windowId: number }>("Browser.getWindowForTarget");
    await this.command("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  }

  /** Ends the page's process, which never answers that. */
  crash(): void {
    this.command("Page.crash").catch(() => {});
  }

  /** The processor time that the page's own thread has spent so far, however busy the machine is. */
  async workMs(): Promise<number> {
    await this.command("Performance.enable", { timeDomain: "threadTicks" });
    const { metrics } = await this.command<{ metrics: { name: string; value: number }[] }>(
      "Performance.getMetrics",
    );
    return metrics.find(({ name }) => name === "TaskDuration")!.value * 1000;
  }

  private async find(target: Target): Promise<string | undefined> {
    if (typeof target === "string") return this.object(`(${FIND_TEXT})(${JSON.stringify(target)})`);
    const document = await this.object("document");
    const { nodes } = await this.command<{ nodes: AccessibleNode[] }>("Accessibility.queryAXTree", {
      objectId: document,
      role: target.role,
    });
    const matches = nodes.filter((node) => !node.ignored && isNamed(node.name?.value ?? "", target.name));
    const backendNodeId = matches.at(target.nth ?? 0)?.backendDOMNodeId;
    if (backendNodeId === undefined) return undefined;
    const { object } = await this.command<{ object: { objectId: string } }>("DOM.resolveNode", {
      backendNodeId,
    });
    return object.objectId;
  }

  private async object(expression: string): Promise<string | undefined> {
    const { result } = await this.command<EvaluateAnswer>("Runtime.evaluate", { expression });
    return result.objectId;
  }

  private async callOn<T>(objectId: string, functionDeclaration: string): Promise<T> {
    const { result } = await this.command<EvaluateAnswer>("Runtime.callFunctionOn", {
      objectId,
      functionDeclaration,
      returnByValue: true,
    });
    return result.value as T;
  }

  private async mouse(type: string, spot: Spot, clickCount = 1): Promise<void> {
    const pressing = type !== "mouseMoved";
    const button = pressing ? { button: "left", clickCount } : {};
    if (type === "mousePressed")
      await this.command("Input.dispatchMouseEvent", { type: "mouseMoved", ...spot });
    await this.command("Input.dispatchMouseEvent", { type, ...spot, ...button });
  }

  private async stroke(stroke: KeyStroke, times = 1): Promise<void> {
    const type = stroke.text ? "keyDown" : "rawKeyDown";
    for (let time = 0; time < times; time++)
      await this.command("Input.dispatchKeyEvent", { type, ...stroke, autoRepeat: time > 0 });
    await this.command("Input.dispatchKeyEvent", { type: "keyUp", ...stroke, text: undefined });
  }
}

function isNamed(name: string, wanted: string | RegExp | undefined): boolean {
  if (wanted === undefined) return true;
  return typeof wanted === "string" ? name === wanted : wanted.test(name);
}

function describe(target: Target): string {
  if (typeof target === "string") return `"${target}"`;
  return `the ${target.role}${target.name === undefined ? "" : ` ${target.name}`}`;
}
