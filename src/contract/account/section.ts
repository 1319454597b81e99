/** What the page knows of the account. */
export interface AccountSection {
  version: number;
}
