import type { FastifyInstance } from "fastify";
import { Faults } from "./faults.ts";
import { clipRoutes } from "./library/clipRoutes.ts";
import { postRoutes } from "./library/postRoutes.ts";
import { storageRoutes } from "./library/storageRoutes.ts";
import { renderRoutes } from "./renders/renderRoutes.ts";
import { activityRoutes } from "./routes/activity.ts";
import { authRoutes } from "./routes/auth.ts";
import { deviceRoutes } from "./routes/device.ts";
import { marketRoutes } from "./routes/market.ts";
import { meRoutes } from "./routes/me.ts";
import { profileRoutes } from "./routes/profile.ts";
import { siteRoutes } from "./routes/site.ts";
import { staffRoutes } from "./routes/staff.ts";
import { createServer, type Servers } from "./server.ts";
import { ServiceState } from "./state.ts";

export type { Account } from "./accounts.ts";
export type { Fault } from "./faults.ts";

const ROUTE_GROUPS: ((servers: Servers) => void)[] = [
  authRoutes,
  deviceRoutes,
  meRoutes,
  activityRoutes,
  marketRoutes,
  profileRoutes,
  siteRoutes,
  staffRoutes,
  clipRoutes,
  postRoutes,
  storageRoutes,
  renderRoutes,
];

export type Service = Awaited<ReturnType<typeof startService>>;

/** Starts the service's API and its web site on the loopback address, at free ports unless the given ones are free. */
export async function startService({ apiPort = 0, sitePort = 0, host = "127.0.0.1" } = {}) {
  const state = new ServiceState();
  const faults = new Faults(state.clock);
  const trader = state.accounts.add("Trader");
  const staff = state.accounts.add("Staff", { developer: true });

  const [api, site] = await Promise.all([
    createServer(faults, state.clock),
    createServer(faults, state.clock),
  ]);
  for (const addRoutes of ROUTE_GROUPS) addRoutes({ api, site, state });
  const listen = async (server: FastifyInstance, port: number) => {
    const address = await server.listen({ host, port }).catch((error) => {
      if (error.code !== "EADDRINUSE") throw error;
      return server.listen({ host, port: 0 });
    });
    return `http://${host}:${new URL(address).port}`;
  };
  state.origins.api = await listen(api, apiPort);
  state.origins.site = await listen(site, sitePort);

  return {
    state,
    faults,
    trader,
    staff,
    /** Points a development run of the application at this service. */
    environment: { VELMORA_API_ORIGIN: state.origins.api, VELMORA_SITE_ORIGIN: state.origins.site },
    async stop(): Promise<void> {
      await Promise.all([api.close(), site.close()]);
      state.renders.stop();
      state.storage.dispose();
    },
  };
}

export const describeAccounts = ({ trader, staff }: Service): string =>
  `Sign in as ${trader.email} with the password ${trader.password}, or as ${staff.email} with ${staff.password}.`;
