import type { z } from "zod";
import type { ProfileSettingsPatch } from "#contract/account/profile.ts";
import type { TickerAssetClass, TickerSearchResults } from "#contract/account/tickers.ts";
import {
  type ActivityEvent,
  creatorProfileSchema,
  deviceStartAnswerSchema,
  marketBarsSchema,
  meSchema,
} from "#contract/service/account.ts";
import type {
  ClipMetadataRequest,
  CloudClipProject,
  CloudClipRecord,
  CreateClipRequest,
  CreateUploadRequest,
  ObjectKind,
  Page,
  PublicClip,
  PutProjectRequest,
  StoredObject,
  UpdateClipRequest,
  UploadSession,
} from "#contract/service/clips.ts";
import { developerQuery, type Query, route } from "./addresses.ts";
import { ApiError } from "./apiError.ts";
import { readDevicePoll } from "./devicePoll.ts";
import { ApiTransport, type CallOptions, type Operation, type TransportOptions } from "./transport.ts";

export type ApiClient = ReturnType<typeof createApiClient>;

interface Installation {
  installation_id: string;
  installation_label: string;
  app_version: string;
}

const CLOUD_RENDERS = "/v1/cloud-renders";
const CLOUD_RENDER_ROUTE = /^\/v1\/cloud-renders(\/[\w-]+)*$/;

/** An answer of the shape that its reader needs; any other ends as "invalid_response". */
export function checkAnswer<T>(schema: z.ZodType<T>, answer: unknown): T {
  const checked = schema.safeParse(answer);
  if (checked.success) return checked.data;
  throw new ApiError({ code: "invalid_response", message: "Server returned an answer of another shape" });
}

/** What can be used of a list that the service answers: an odd record costs no other. */
export const usableOf = <T>(schema: z.ZodType<T>, list: unknown): T[] =>
  Array.isArray(list) ? list.flatMap((record) => schema.safeParse(record).data ?? []) : [];

/** The service's operations. Answers that pass no schema here are checked by whoever reads them. */
export function createApiClient(settings: TransportOptions) {
  const transport = new ApiTransport(settings);
  const send =
    (method: Operation["method"], traits?: Pick<Operation, "auth" | "idempotent" | "sharesClip">) =>
    <T = unknown>(path: string, body?: unknown, options?: CallOptions) =>
      transport.request<T>({ method, path, body, ...traits }, options);
  const post = send("POST");
  const postKeyed = send("POST", { idempotent: true });
  const postSignedOut = send("POST", { auth: "none" });
  const sharing = { sharesClip: true };
  const [put, share] = [send("PUT", sharing), send("POST", sharing)];
  const shareKeyed = send("POST", { ...sharing, idempotent: true });
  const patch = send("PATCH");
  const remove = (path: string, options?: CallOptions) => send("DELETE")(path, undefined, options);
  const get = <T = unknown>(path: string, query?: Query, options?: CallOptions) =>
    transport.request<T>({ method: "GET", path, query }, options);
  const checked = async <T>(schema: z.ZodType<T>, answer: Promise<unknown>) =>
    checkAnswer(schema, await answer);
  const profile = (answer: Promise<unknown>) => checked(creatorProfileSchema, answer);
  const staffRead = (path: string) => (filter?: Query) => get(path + developerQuery(filter));

  return {
    loginDesktop: (body: Installation & { email: string; password: string; client_platform: string }) =>
      postSignedOut("/v1/auth/login", body),
    deviceStart: (body: Installation & { platform: string }) =>
      checked(deviceStartAnswerSchema, postSignedOut("/v1/auth/device/start", body)),
    deviceToken: (body: { device_code: string; installation_id: string }, options?: CallOptions) =>
      transport
        .exchange({ method: "POST", path: "/v1/auth/device/token", auth: "none", body }, options)
        .then(readDevicePoll),
    refresh: (body: { refresh_token: string }, options?: CallOptions) =>
      postSignedOut("/v1/auth/refresh", body, options),
    logout: (options?: CallOptions) => post("/v1/auth/logout", undefined, options),

    getMe: () => checked(meSchema, get("/v1/me")),
    updatePreferences: (body: { cloud_sync_enabled: boolean }) =>
      checked(meSchema, patch("/v1/me/preferences", body)),
    setCloudRenderingEnabled: (enabled: boolean) =>
      patch("/v1/me/preferences", { cloud_rendering_enabled: enabled }),
    recordActivity: (event: ActivityEvent, options?: CallOptions) =>
      postKeyed("/v1/me/activity", event, options),

    getProfile: () => profile(get("/v1/me/profile")),
    updateProfileSettings: (body: ProfileSettingsPatch) => profile(patch("/v1/me/profile/settings", body)),
    uploadAvatar: (bytes: Uint8Array, contentType: string) =>
      profile(
        transport.request({ method: "PUT", path: "/v1/me/profile/avatar", rawBody: { bytes, contentType } }),
      ),
    deleteAvatar: () => profile(remove("/v1/me/profile/avatar")),
    listMyPostedClips: (cursor?: string) =>
      get<Page<PublicClip>>("/v1/me/profile/clips", { cursor: cursor || undefined }),
    postClip: (clipId: string, options?: CallOptions) =>
      share<PublicClip>(route`/v1/clips/${clipId}/post`, undefined, options),
    unpostClip: (clipId: string, options?: CallOptions) => remove(route`/v1/clips/${clipId}/post`, options),

    listClips: (query: { limit: number; cursor?: string | null }, options?: CallOptions) =>
      get<Page<CloudClipRecord>>("/v1/clips", query, options),
    createClip: (body: CreateClipRequest, options?: CallOptions) =>
      shareKeyed<CloudClipRecord>("/v1/clips", body, options),
    getClip: (clipId: string, options?: CallOptions) =>
      get<CloudClipRecord>(route`/v1/clips/${clipId}`, undefined, options),
    updateClip: (clipId: string, body: UpdateClipRequest, options?: CallOptions) =>
      send("PATCH", sharing)<CloudClipRecord>(route`/v1/clips/${clipId}`, body, options),
    /** For a clip that is in the cloud already, also once sync is off. */
    correctSymbol: (clipId: string, symbol: string | null) =>
      patch<CloudClipRecord>(route`/v1/clips/${clipId}`, { symbol }),
    deleteClip: (clipId: string, options?: CallOptions) => remove(route`/v1/clips/${clipId}`, options),

    createClipUpload: (clipId: string, body: CreateUploadRequest, options?: CallOptions) =>
      shareKeyed<UploadSession>(route`/v1/clips/${clipId}/uploads`, body, options),
    finalizeClipUpload: (clipId: string, uploadId: string, body: StoredObject, options?: CallOptions) =>
      share<{ updated_at: string }>(route`/v1/clips/${clipId}/uploads/${uploadId}/finalize`, body, options),
    createClipDownloadUrl: (
      clipId: string,
      body: { object_kind: ObjectKind; disposition: "attachment" },
      options?: CallOptions,
    ) => post<{ url: string; size?: number }>(route`/v1/clips/${clipId}/download-url`, body, options),

    getClipProject: (clipId: string, options?: CallOptions) =>
      get<CloudClipProject>(route`/v1/clips/${clipId}/project`, undefined, options),
    putClipProject: (clipId: string, body: PutProjectRequest, options?: CallOptions) =>
      put<CloudClipProject>(route`/v1/clips/${clipId}/project`, body, options),
    putClipMetadata: (clipId: string, body: ClipMetadataRequest, options?: CallOptions) =>
      put(route`/v1/clips/${clipId}/metadata`, body, options),

    /** Only the request that creates a job carries an idempotency key. */
    async cloudRenderRequest<T = unknown>(
      method: "GET" | "POST",
      path: string,
      body?: unknown,
      options?: CallOptions,
    ) {
      if (!CLOUD_RENDER_ROUTE.test(path)) throw new Error("Invalid cloud render route");
      const idempotent = method === "POST" && path === CLOUD_RENDERS;
      return send(method, { idempotent })<T>(path, body, options);
    },

    getMarketBars: (query: { symbol: string; from: string; to: string; timespan: "second" | "minute" }) =>
      checked(marketBarsSchema, get("/v1/market/bars", query)),
    searchTickers: (query: { asset_class: TickerAssetClass; q?: string; limit?: number }) =>
      get<TickerSearchResults>("/v1/tickers/search", query),

    developerOverview: staffRead("/v1/developer/overview"),
    developerListAccounts: staffRead("/v1/developer/accounts"),
    developerAccountsOverview: staffRead("/v1/developer/accounts/overview"),
    developerRevenueOverview: staffRead("/v1/developer/revenue/overview"),
    developerListInvoices: staffRead("/v1/developer/revenue/invoices"),
    developerListLedger: staffRead("/v1/developer/revenue/ledger"),
    developerListSubscriptions: staffRead("/v1/developer/revenue/subscriptions"),
    developerPostedClipsOverview: staffRead("/v1/developer/clips/overview"),
    developerListPostedClips: staffRead("/v1/developer/clips"),
    developerStorageOverview: staffRead("/v1/developer/storage/overview"),
    developerListStorageAccounts: staffRead("/v1/developer/storage/accounts"),
    developerListStorageObjects: staffRead("/v1/developer/storage/objects"),
    developerListEvents: staffRead("/v1/developer/events"),
    developerEventsOverview: staffRead("/v1/developer/events/overview"),
    developerListServerErrors: staffRead("/v1/developer/errors"),
    developerServerErrorsOverview: staffRead("/v1/developer/errors/overview"),
    developerListUtmLandings: staffRead("/v1/developer/utm"),
    developerUtmOverview: staffRead("/v1/developer/utm/overview"),
    developerListBroadcasts: staffRead("/v1/developer/email/broadcasts"),
    developerGetAccount: (accountId: string) => get(route`/v1/developer/accounts/${accountId}`),
    developerGetServerError: (errorId: string) => get(route`/v1/developer/errors/${errorId}`),
    developerGetBroadcast: (broadcastId: string) => get(route`/v1/developer/email/broadcasts/${broadcastId}`),
    developerAccountAction: (accountId: string, action: object, options?: CallOptions) =>
      post(route`/v1/developer/accounts/${accountId}/actions`, action, options),
    developerCreateLiveTicket: (body: { streams: readonly string[] }) =>
      post("/v1/developer/live/tickets", body),
    developerResolveRecipients: (body: { entries: string[] }) => post("/v1/developer/email/recipients", body),
    developerPreviewBroadcast: (document: object) => post("/v1/developer/email/preview", document),
    /** Carries no idempotency key, and so is never sent twice. */
    developerSendBroadcast: (broadcast: object, options?: CallOptions) =>
      post("/v1/developer/email/broadcasts", broadcast, options),
  };
}
