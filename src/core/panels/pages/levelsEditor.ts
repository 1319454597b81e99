/*
 * Runs the popover in which a trader types an entry price, a take-profit and a stop-loss, and
 * previews what each target is worth. Presses change the editor at once and go out through the
 * host as intents; the core's answer comes back through update, which overwrites the open state
 * and the levels but not what is typed. Filling the fields, drawing the notice and drawing the
 * previews work from the same stored levels, so update stores those before it draws. Text in the
 * fields is read through typedPrice with the position's price as a yardstick.
 */
import type { OverlayLevels } from "#contract/panels.ts";
import { moneyAtTarget } from "#model/instruments.ts";
import { EM_DASH, formatPnlValue, plainNumber } from "#model/tradeFigures.ts";
import { byId, show } from "./elements.ts";
import { typedPrice } from "./typedPrice.ts";

/**
 * One pass through the editor may call changed several times, so it has to be cheap to repeat; the
 * overlay answers it with a report that folds such calls into one animation frame.
 */
export interface EditorHost {
  send(intent: object): void;
  /** The editor takes the place of any other popover. */
  opened(): void;
  /** What the page draws has changed. */
  changed(): void;
}

/**
 * Stands in when the core sends no levels. As canEdit is false, update then closes an editor that
 * is open.
 */
const NO_LEVELS: OverlayLevels = { source: "chart", canEdit: false };

/** Prices a trader's own take-profit and stop-loss. Nothing typed here reaches a broker. */
export class LevelsEditor {
  /**
   * Set at once by a press, then overwritten by the core's word at the next update.
   */
  isOpen = false;
  private levels = NO_LEVELS;
  /** The entry field has yet to get the caret. The window has no keyboard until the core knows that the editor is open. */
  private caretDue = false;
  /** Why the page itself refused the prices, and why the core did. */
  private ownNotice = "";
  /**
   * Also serves to recognise a repeat: a notice that the core merely sends again does not wipe the
   * page's own.
   */
  private coreNotice = "";

  private readonly box = byId("editor");
  private readonly entry = byId<HTMLInputElement>("entryPrice");
  private readonly takeProfit = byId<HTMLInputElement>("takeProfitPrice");
  private readonly stopLoss = byId<HTMLInputElement>("stopLossPrice");
  private readonly apply = byId<HTMLButtonElement>("apply");
  private readonly readouts = [byId("takeProfit"), byId("stopLoss")];

  constructor(private readonly host: EditorHost) {
    for (const readout of this.readouts)
      readout.addEventListener("click", () => {
        // A readout is marked with aria-disabled elsewhere, which does not stop clicks, so the
        // right to edit is checked here.
        if (this.levels.canEdit) this.toggle(!this.isOpen);
      });
    byId("editorDone").addEventListener("click", () => this.toggle(false));
    // An input method takes its keys for itself.
    addEventListener("keydown", ({ key, isComposing }) => {
      if (key === "Escape" && !isComposing && this.isOpen) this.toggle(false);
    });
    // The two mode buttons switch panes and send nothing. The core hears of a mode through
    // "useChart", which sends "auto", or through applyPrices, which sends "manual".
    byId("chartMode").addEventListener("click", () => this.setMode("chart"));
    byId("manualMode").addEventListener("click", () => this.setMode("manual"));
    byId("useChart").addEventListener("click", () => {
      this.setMode("chart");
      this.say("");
      this.host.send({ type: "set-levels", mode: "auto" });
    });
    this.apply.addEventListener("click", () => this.applyPrices());
    for (const field of [this.entry, this.takeProfit, this.stopLoss]) {
      field.addEventListener("keydown", ({ key, isComposing }) => {
        if (key === "Enter" && !isComposing) this.applyPrices();
      });
      field.addEventListener("input", () => {
        this.say("");
        this.drawPreviews();
      });
    }
  }

  /** Takes over what the core says; the fields are left to the trader. */
  update(levels: OverlayLevels | undefined, open: boolean, notice: string | undefined): void {
    // Has to be read before isOpen is overwritten. After a press toggle has already set isOpen, so
    // the core's confirmation does not count as an opening and cannot fill over what the trader
    // has begun to type.
    const opens = open && !this.isOpen;
    this.levels = levels ?? NO_LEVELS;
    this.isOpen = open;
    this.draw();
    if (opens) {
      this.fill();
      this.caretDue = true;
    }
    if (notice && notice !== this.coreNotice) this.ownNotice = "";
    this.coreNotice = notice ?? "";
    this.drawLevels();
    if (!this.isOpen) return;
    // Closing by toggle rather than hide also sends "close-levels", so the core learns that the
    // page has shut the editor.
    if (!this.levels.canEdit) this.toggle(false);
    else if (this.caretDue && !this.entry.disabled) {
      // A disabled field cannot take the caret, so this comes after drawLevels has settled that.
      // Until the field is enabled, caretDue stays set and a later update tries again.
      this.caretDue = false;
      this.entry.focus();
    }
  }

  /** Closes the editor for another part of the page, which tells the core itself. */
  hide(): void {
    this.isOpen = false;
    this.draw();
  }

  /**
   * Opens or closes on the trader's behalf. The host hears first, so that it can shut its other
   * popover; the fields are filled from the levels already held, without waiting for the core; the
   * intent goes out last. Both notices are dropped, as they spoke of an earlier attempt.
   */
  private toggle(open: boolean): void {
    this.isOpen = open;
    this.caretDue = open;
    this.ownNotice = "";
    this.coreNotice = "";
    if (open) {
      this.host.opened();
      this.fill();
    }
    this.drawNotice();
    this.draw();
    this.host.changed();
    this.host.send({ type: open ? "open-levels" : "close-levels" });
  }

  private draw(): void {
    show(this.box, this.isOpen);
    for (const readout of this.readouts) readout.ariaExpanded = String(this.isOpen);
  }

  /**
   * Prices typed before win over the chart's entry price. Targets come from the manual prices
   * alone, so without those their fields start blank.
   */
  private fill(): void {
    const { manual, entryPrice, source } = this.levels;
    const text = (price: number | undefined) => (price === undefined ? "" : plainNumber(price));
    this.entry.value = text(manual?.entryPrice ?? entryPrice);
    this.takeProfit.value = text(manual?.takeProfitPrice);
    this.stopLoss.value = text(manual?.stopLossPrice);
    this.setMode(source);
    this.drawPreviews();
  }

  private setMode(mode: OverlayLevels["source"]): void {
    for (const name of ["chart", "manual"] as const) {
      byId(`${name}Mode`).ariaPressed = String(name === mode);
      show(byId(`${name}Pane`), name === mode);
    }
    this.host.changed();
  }

  /**
   * Sends the prices if the entry is readable and at least one target is filled in. One blank
   * target is fine: it stays undefined and JSON leaves it out. A filled target that cannot be read
   * refuses the whole set, even when the other is good.
   */
  private applyPrices(): void {
    const entryPrice = this.priceIn(this.entry);
    const takeProfitPrice = this.priceIn(this.takeProfit);
    const stopLossPrice = this.priceIn(this.stopLoss);
    const targets = [this.takeProfit, this.stopLoss].filter(({ value }) => value.trim() !== "");
    if (entryPrice === undefined) this.say("Enter the entry price these targets are measured from.");
    else if (targets.length === 0 || targets.some((field) => this.priceIn(field) === undefined))
      this.say("Enter a take-profit or a stop-loss price.");
    else {
      this.say("");
      this.host.send({ type: "set-levels", mode: "manual", entryPrice, takeProfitPrice, stopLossPrice });
    }
  }

  /**
   * The position's price settles what a lone sign means: "21.050" becomes "21050" for a position
   * at 21,000 and stays "21.050" for one at 21.
   */
  private priceIn({ value }: HTMLInputElement): string | undefined {
    const { entryPrice, manual } = this.levels;
    return typedPrice(value, entryPrice ?? manual?.entryPrice);
  }

  /**
   * An empty notice takes back the page's own words and lets the core's, if there are any, show
   * again.
   */
  private say(notice: string): void {
    this.ownNotice = notice;
    this.drawNotice();
  }

  /**
   * For an instrument that cannot be computed its label takes the line and outranks both notices;
   * otherwise the page's own refusal comes before the core's.
   */
  private drawNotice(): void {
    const notice =
      this.levels.computable === false
        ? (this.levels.instrumentLabel ?? "")
        : this.ownNotice || this.coreNotice;
    const line = byId("levelsNotice");
    line.textContent = notice;
    show(line, notice !== "");
    this.host.changed();
  }

  private drawLevels(): void {
    const { takeProfit, stopLoss, instrumentLabel, computable } = this.levels;
    byId("chartTakeProfit").textContent = takeProfit ?? EM_DASH;
    byId("chartStopLoss").textContent = stopLoss ?? EM_DASH;
    byId("instrument").textContent = instrumentLabel ?? "";
    show(byId("instrument"), Boolean(instrumentLabel));
    // Only an explicit false disables the controls; while computable is undefined they stay
    // usable.
    for (const control of [this.entry, this.takeProfit, this.stopLoss, this.apply])
      control.disabled = computable === false;
    this.drawNotice();
    this.drawPreviews();
  }

  private drawPreviews(): void {
    for (const field of [this.takeProfit, this.stopLoss]) {
      // Pairs the elements by id: "takeProfitPrice" is previewed in "takeProfitPreview". Renaming
      // one in the page without the other makes byId throw.
      const preview = byId(field.id.replace("Price", "Preview"));
      const value = this.worth(this.priceIn(field));
      preview.textContent = formatPnlValue(value, this.levels.currency);
      // Zero and an unknown worth both count as flat.
      preview.dataset.direction = value ? (value > 0 ? "up" : "down") : "flat";
    }
  }

  /** What the position makes at this price, as the core will price it. */
  private worth(target: string | undefined): number | undefined {
    const { computable, pointValue, quantity, direction } = this.levels;
    if (computable === false || pointValue === undefined || quantity === undefined || !direction) return;
    const entry = this.priceIn(this.entry);
    if (entry === undefined || target === undefined) return;
    return moneyAtTarget({
      direction,
      quantity,
      pointValue,
      entryPrice: Number(entry),
      targetPrice: Number(target),
    });
  }
}
