export { activeAccountId, useAccountStore } from "./accountStore.ts";
export { type AppGateResult, appGate } from "./appGate.ts";
export { type AccountBanner, accountBanners, type BannerActionKind } from "./banners.ts";
export { cloudChip } from "./cloudChip.ts";
export { postingAvailability } from "./posting.ts";
