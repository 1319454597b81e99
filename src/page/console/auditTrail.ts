/** Every change that staff make carries a reason and may name a support ticket. */

export const REASON_LIMITS = { min: 3, max: 500, ticket: 200 };

/** Reason and ticket as they were typed. */
export interface AuditFields {
  reason: string;
  ticketId: string;
}

/** Reason and ticket as the service takes them. */
export function auditTrail({ reason, ticketId }: AuditFields): { reason: string; ticket_id?: string } {
  return { reason: reason.trim(), ...(ticketId.trim() && { ticket_id: ticketId.trim() }) };
}
