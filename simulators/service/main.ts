/*
 * Starts the service on its usual local ports, prints its addresses and accounts, and stops it on
 * a signal. If it can't start, the process ends with code 1.
 */
import { describeAccounts, startService } from "./index.ts";

/** `npm run service`: the service where a development run looks for it. It forgets everything when it ends. */

const USUAL = { host: "localhost", apiPort: 8080, sitePort: 3000 };

const service = await startService(USUAL).catch((error) => {
  console.error(`The service could not start: ${error.message}`);
  process.exit(1);
});
service.state.backOffice.startBustle();
const { api, site } = service.state.origins;
console.log(`The service answers at ${api}, its site at ${site}.`);
// The service may listen on other ports than it was asked for, so its real addresses are compared
// with the usual ones.
if (!api.endsWith(`:${USUAL.apiPort}`) || !site.endsWith(`:${USUAL.sitePort}`)) {
  const variables = Object.entries(service.environment).map(([name, value]) => `${name}=${value}`);
  console.log(
    `A usual port was taken, perhaps by a service that runs already. To use this one, start the application with ${variables.join(" and ")} in its environment.`,
  );
}
console.log(describeAccounts(service));
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.once(signal, () => void service.stop());
