import { describeAccounts, startService } from "./index.ts";

/** `npm run service`: the service where a development run looks for it. It forgets everything when it ends. */

const service = await startService({ host: "localhost", apiPort: 8080, sitePort: 3000 }).catch((error) => {
  console.error(`The service could not start: ${error.message}`);
  process.exit(1);
});
service.state.backOffice.startBustle();
const { api, site } = service.state.origins;
console.log(`The service answers at ${api}, its site at ${site}.`);
console.log(describeAccounts(service));
for (const signal of ["SIGINT", "SIGTERM"]) process.once(signal, () => void service.stop());
