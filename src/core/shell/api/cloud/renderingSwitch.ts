import type { CloudRenderService } from "#core/cloud/index.ts";
import { SerialQueue } from "#core/common/index.ts";
import type { AccountGraph } from "#core/online/index.ts";
import type { AppSettings } from "#model/settings.ts";
import { changeSettings } from "../../changeSettings.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";

/**
 * The account's switch for cloud rendering, which the service keeps for all computers. "Off" holds here at once, and the
 * service is told when it can be; only "on" needs its answer.
 */
export class RenderingSwitch {
  /** The service hears of the presses in their order. */
  private readonly telling = new SerialQueue();
  private presses = 0;

  constructor(
    private readonly services: Pick<Services, "store" | "controller">,
    private readonly account: Pick<AccountGraph, "session" | "state">,
    private readonly renders: Pick<CloudRenderService, "setEnabled" | "switchedOff">,
    private readonly events: PageEvents,
  ) {}

  async turn(enabled: boolean): Promise<void> {
    const press = ++this.presses;
    if (!enabled) {
      const owner = this.account.state.ownerOfClips;
      const renderingOffUntold = [...this.untoldBut(owner), ...(owner ? [owner] : [])];
      const stored = this.change({ cloudRenderingEnabled: false, renderingOffUntold });
      void this.tellOff();
      return void (await stored);
    }
    const { accountId } = this.account.session;
    if (!accountId) throw new Error("Sign in before enabling cloud rendering.");
    await this.telling.run(async () => {
      await this.renders.setEnabled(true);
      if (press === this.presses && accountId === this.account.session.accountId)
        await this.change({ cloudRenderingEnabled: true, renderingOffUntold: this.untoldBut(accountId) });
    });
  }

  /** The last account's choice must not upload the next one's trades before the service has told theirs. */
  readonly forgetAccount = (): void => {
    if (this.services.store.getSettings().cloudRenderingEnabled)
      void this.change({ cloudRenderingEnabled: false }).catch(() => {});
  };

  /** The service has told the account's choice, which may have been made on another computer. */
  async follow(enabled: boolean): Promise<void> {
    const cloudRenderingEnabled = enabled && !this.isUntold;
    if (this.services.store.getSettings().cloudRenderingEnabled !== cloudRenderingEnabled)
      await this.change({ cloudRenderingEnabled });
    void this.tellOff();
  }

  /** Never fails: each list of the service's jobs is followed by another try. */
  private tellOff(): Promise<void> {
    const tell = async () => {
      const { accountId } = this.account.session;
      if (!this.isUntold) return;
      await this.renders.setEnabled(false);
      await this.change({ renderingOffUntold: this.untoldBut(accountId) });
    };
    return this.telling.run(tell).catch(() => {});
  }

  private get isUntold(): boolean {
    const { accountId } = this.account.session;
    return accountId !== null && this.untoldBut(null).includes(accountId);
  }

  private untoldBut(accountId: string | null): string[] {
    return this.services.store.getSettings().renderingOffUntold.filter((id) => id !== accountId);
  }

  private change(
    patch: Partial<Pick<AppSettings, "cloudRenderingEnabled" | "renderingOffUntold">>,
  ): Promise<unknown> {
    const stored = changeSettings(this.services, patch, this.events);
    if (patch.cloudRenderingEnabled === false) this.renders.switchedOff();
    return stored;
  }
}
