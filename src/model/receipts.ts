/**
 * A receipt is a clip's note of what a cloud library has of its edit. It counts for its own account alone: two people may
 * trade on one computer, and each has the clip in a library of their own.
 */

interface Noted<One> {
  cloudProject?: (One & { others?: One[] | undefined }) | undefined;
}
interface OfAccount {
  accountId: string;
}

export function receiptsOf<One extends OfAccount>({ cloudProject }: Noted<One>): One[] {
  if (!cloudProject) return [];
  const { others = [], ...last } = cloudProject;
  return [last as unknown as One, ...others];
}

export const receiptOf = <One extends OfAccount>(
  clip: Noted<One>,
  accountId: string | null | undefined,
): One | undefined => receiptsOf(clip).find((receipt) => receipt.accountId === accountId);

/** The clip's field for these receipts. */
export function asNoted<One extends OfAccount>([last, ...others]: One[]): Noted<One> {
  return { cloudProject: last && { ...last, ...(others.length > 0 && { others }) } };
}

/** The clip's field with this receipt in place of the account's earlier one. */
export const withReceipt = <One extends OfAccount>(clip: Noted<One>, receipt: One): Noted<One> =>
  asNoted([receipt, ...receiptsOf(clip).filter(({ accountId }) => accountId !== receipt.accountId)]);

/** The cloud copy is gone. The receipt goes on naming the edit that was saved last, should another computer upload one anew. */
export function receiptOfGone<One extends OfAccount & { revision?: number | undefined }>(
  clip: Noted<One>,
  accountId: string | null | undefined,
): Noted<One> {
  const receipt = receiptOf(clip, accountId);
  return receipt ? withReceipt(clip, { ...receipt, revision: undefined }) : {};
}
