export { type AppGateResult, appGate } from "./appGate.ts";
export { type AccountBanner, accountBanners, type BannerActionKind } from "./banners.ts";
