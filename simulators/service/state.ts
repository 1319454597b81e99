import { Records } from "./records.ts";
import { BackOffice } from "./staff/backOffice.ts";

/** Everything the service knows; routes and tests read and change it directly. */
export class ServiceState extends Records {
  readonly backOffice = new BackOffice(this);
}
