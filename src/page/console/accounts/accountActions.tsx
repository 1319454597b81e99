import { useState } from "react";
import { Alert, Button, Dialog, Field, Select } from "../../ui/index.ts";
import { REASON_LIMITS } from "../auditTrail.ts";
import { useDeveloperStore } from "../developerStore.ts";
import { formatDateTime, joinPresent } from "../formats.ts";
import { LineField, LinesField } from "../widgets/formFields.tsx";
import { bringIntoView, Failure } from "../widgets/panelStates.tsx";
import { accountDetailPanel, type Detail, handleOf, invoiceName, paidAmount } from "./accountFacts.tsx";
import {
  type AccountActionForm,
  buildActionRequest,
  emailConfirmed,
  emptyActionForm,
  leftInWords,
  type OperatorAction,
  refundableInvoices,
  refundInWords,
  visibleAccountActions,
} from "./operatorActions.ts";

interface AccountProps {
  accountId: string;
  detail: Detail;
}

export function AccountActions(props: AccountProps) {
  const [open, setOpen] = useState<OperatorAction>();
  const [refund, setRefund] = useState<string>();
  return (
    <>
      <div className="console-row account-actions">
        {visibleAccountActions(props.detail).map((action) => (
          <Button
            key={action.id}
            size="small"
            variant={action.destructive ? "danger" : "secondary"}
            onClick={() => {
              setOpen(action);
              setRefund(undefined);
            }}
          >
            {action.label}
          </Button>
        ))}
        {open && (
          <ActionDialog {...props} action={open} onRefund={setRefund} onClose={() => setOpen(undefined)} />
        )}
      </div>
      {refund && <Alert tone="success">Refunded {refund}.</Alert>}
    </>
  );
}

function ActionDialog({
  accountId,
  detail,
  action,
  onRefund,
  onClose,
}: AccountProps & { action: OperatorAction; onRefund: (refund?: string) => void; onClose: () => void }) {
  const [form, setForm] = useState(() => emptyActionForm(detail));
  const [typedEmail, setTypedEmail] = useState("");
  const [problem, setProblem] = useState<string | null>(null);
  const [refusal, setRefusal] = useState<string | null>(null);
  const [working, setWorking] = useState(false);
  const account = detail.account ?? {};
  const email = account.email ?? "";
  const refund = refundInWords(detail, form);

  const bind = (key: Exclude<keyof AccountActionForm, "developer">) => ({
    value: form[key],
    onChange(text: string) {
      setForm({ ...form, [key]: text });
      setProblem(null);
    },
  });

  async function confirm() {
    const request = buildActionRequest(action.id, form);
    if (typeof request === "string") return setProblem(request);
    setRefusal(null);
    setWorking(true);
    const reply = await useDeveloperStore.getState().load(accountDetailPanel(accountId), {
      type: "developer.accounts.action",
      account_id: accountId,
      request,
    });
    if (reply.ok) {
      if (action.id === "refund_invoice") onRefund(refund);
      return onClose();
    }
    setWorking(false);
    setRefusal(reply.message);
  }

  const invoices = refundableInvoices(detail).map((invoice) => ({
    value: invoice.id ?? "",
    label: joinPresent([invoiceName(invoice), paidAmount(invoice), formatDateTime(invoice.created_at)]),
  }));

  return (
    <Dialog
      title={action.label}
      description={action.description}
      size="small"
      busy={working}
      onClose={onClose}
      footer={
        <>
          <Button disabled={working} onClick={onClose}>
            Cancel
          </Button>
          <Button
            variant={action.destructive ? "danger" : "primary"}
            busy={working}
            disabled={action.confirmedByEmail && !emailConfirmed(email, typedEmail)}
            onClick={confirm}
          >
            {working ? "Working" : action.label}
          </Button>
        </>
      }
    >
      <div className="console-stack console-wrap">
        <strong>{joinPresent([email, handleOf(account)])}</strong>
        {action.id === "set_developer" && (
          <Alert tone="warning">
            {form.developer
              ? "This account will be able to read the whole platform and act on any account."
              : "This account will lose the developer surface on its next request."}
          </Alert>
        )}
        {action.id === "refund_invoice" && (
          <>
            <Field label="Invoice" hint={leftInWords(detail, form)}>
              {(id) => (
                <Select
                  id={id}
                  data-autofocus
                  options={[{ value: "", label: "Choose an invoice" }, ...invoices]}
                  {...bind("invoiceId")}
                />
              )}
            </Field>
            <LineField
              label="Amount in cents, or leave empty to refund it all"
              hint={refund && `Refunds ${refund}.`}
              inputMode="numeric"
              {...bind("amountCents")}
            />
          </>
        )}
        {action.id === "unpost_clip" && (
          <LineField label="Clip id, client or cloud" data-autofocus {...bind("clipId")} />
        )}
        <LinesField
          label="Reason, recorded in the audit trail"
          data-autofocus
          rows={2}
          maxLength={REASON_LIMITS.max}
          {...bind("reason")}
        />
        <LineField label="Support ticket, if there is one" {...bind("ticketId")} />
        {action.confirmedByEmail && (
          <LineField
            label={`Type ${email} to confirm`}
            spellCheck={false}
            value={typedEmail}
            onChange={setTypedEmail}
          />
        )}
        <div key={problem ?? refusal} ref={bringIntoView}>
          <Failure message={problem ?? refusal} />
        </div>
      </div>
    </Dialog>
  );
}
