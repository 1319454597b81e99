import { useState } from "react";
import { create } from "zustand";
import { useAccountStore } from "../../store/index.ts";
import { Alert, Button, Dialog, Field, Select, useDeliberatePress } from "../../ui/index.ts";
import { REASON_LIMITS } from "../auditTrail.ts";
import { useDeveloperStore, usePanel } from "../developerStore.ts";
import { DoubtNotice, sendOnce, useDoubts } from "../doubts.tsx";
import { formatDateTime, joinPresent } from "../formats.ts";
import { LineField, LinesField } from "../widgets/formFields.tsx";
import { bringIntoView, Failure } from "../widgets/panelStates.tsx";
import { accountDetailPanel, type Detail, handleOf, invoiceName, paidAmount } from "./accountFacts.tsx";
import {
  type AccountActionForm,
  buildActionRequest,
  chosenInvoice,
  earlierRefundsInWords,
  emailConfirmed,
  emptyActionForm,
  type OperatorAction,
  refundableInvoices,
  refundInWords,
  visibleAccountActions,
} from "./operatorActions.ts";
import { Standing, useStanding } from "./standing.tsx";

interface AccountProps {
  accountId: string;
  detail: Detail;
}

/** What came of the last action. */
interface Outcome {
  tone: "success" | "error";
  text: string;
}

/**
 * The form of the open dialog, and which dialog that is. It goes when the dialog is closed, but stays when a sign-in
 * that ends takes the console away.
 */
const useTypedForm = create<{ dialog?: string; form?: AccountActionForm }>(() => ({}));

export function AccountActions(props: AccountProps) {
  const [open, setOpen] = useState<OperatorAction>();
  const [outcome, setOutcome] = useState<Outcome>();
  const panel = usePanel(accountDetailPanel(props.accountId));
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
              setOutcome(undefined);
            }}
          >
            {action.label}
          </Button>
        ))}
        {open && (
          <ActionDialog
            {...props}
            action={open}
            refusal={outcome?.text}
            onOutcome={setOutcome}
            onClose={() => {
              useTypedForm.setState({}, true);
              setOpen(undefined);
            }}
          />
        )}
      </div>
      {outcome && !open && <Alert tone={outcome.tone}>{outcome.text}</Alert>}
      {!open && <DoubtNotice subject={props.accountId} panel={panel} />}
    </>
  );
}

interface ActionDialogProps extends AccountProps {
  action: OperatorAction;
  refusal: string | undefined;
  onOutcome: (outcome?: Outcome) => void;
  onClose: () => void;
}

function ActionDialog({ accountId, detail, action, refusal, onOutcome, onClose }: ActionDialogProps) {
  const operatorId = useAccountStore((state) => state.section?.account.safe_profile?.id);
  const dialog = [operatorId, accountId, action.label].join();
  const typedForm = useTypedForm();
  const [emptyForm] = useState(() => emptyActionForm(detail));
  const typed = (typedForm.dialog === dialog && typedForm.form) || emptyForm;
  // An invoice that can no longer be refunded is no longer chosen, and no other in its place.
  const form = { ...typed, invoiceId: chosenInvoice(detail, typed)?.id ?? "" };
  const [typedEmail, setTypedEmail] = useState("");
  const [problem, setProblem] = useState<string | null>(null);
  const [working, setWorking] = useState(false);

  const standing = useStanding(accountId, detail, action);
  const load = useDeveloperStore((state) => state.load);
  const isRefund = action.id === "refund_invoice";
  const isInDoubt = useDoubts((doubts) => isRefund && accountId in doubts) && !working;
  const account = detail.account ?? {};
  const email = account.email ?? "";
  const refund = refundInWords(detail, form);

  const bind = (key: Exclude<keyof AccountActionForm, "developer">) => ({
    value: form[key],
    onChange(text: string) {
      useTypedForm.setState({ dialog, form: { ...typed, [key]: text } });
      setProblem(null);
    },
  });

  async function confirm() {
    const request = buildActionRequest(action.id, form);
    if (typeof request === "string") return setProblem(request);
    onOutcome();
    setWorking(true);
    const obstacle = await standing.whyNotYet();
    setProblem(obstacle);
    if (!obstacle) {
      const command = { type: "developer.accounts.action", account_id: accountId, request } as const;
      const send = () => load(accountDetailPanel(accountId), command);
      const reply = await (isRefund ? sendOnce(accountId, `Refund of ${refund}`, command, send) : send());
      if (reply.ok) {
        if (isRefund) onOutcome({ tone: "success", text: `Refunded ${refund}.` });
        return onClose();
      }
      if (!isRefund || !reply.isUnclear) onOutcome({ tone: "error", text: reply.message });
      // It was refused because the account has changed, or it may have been carried out: the account tells. Only money
      // has to wait for that.
      const reading = standing.read();
      if (isRefund) await reading;
    }
    setWorking(false);
  }

  const press = useDeliberatePress(confirm);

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
            disabled={
              standing.isPast ||
              isInDoubt ||
              (isRefund && !standing.isLedgerKnown) ||
              (action.confirmedByEmail && !emailConfirmed(email, typedEmail))
            }
            {...press}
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
        {isRefund && (
          <>
            <Field
              label="Invoice"
              hint={
                standing.isLedgerKnown
                  ? earlierRefundsInWords(detail, form)
                  : "What has been refunded is not known yet."
              }
            >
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
              hint={standing.isLedgerKnown && refund && `Refunds ${refund}.`}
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
        <div
          key={[problem ?? refusal, isInDoubt, standing.panel.error, standing.news.length].join()}
          ref={bringIntoView}
          className="console-stack"
        >
          <Standing {...standing} />
          {isInDoubt && <DoubtNotice subject={accountId} panel={standing.panel} />}
          <Failure message={problem ?? refusal ?? null} />
        </div>
      </div>
    </Dialog>
  );
}
