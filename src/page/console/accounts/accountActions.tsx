import { useState } from "react";
import { Alert, Button, Dialog, Field, Select, useDeliberatePress } from "../../ui/index.ts";
import { REASON_LIMITS } from "../auditTrail.ts";
import { useDeveloperStore, usePanel } from "../developerStore.ts";
import { DoubtNotice, sendOnce, useDoubts } from "../doubts.tsx";
import { formatDateTime, joinPresent } from "../formats.ts";
import { whyNotYet } from "../ground.ts";
import { LineField, LinesField } from "../widgets/formFields.tsx";
import { bringIntoView, Failure } from "../widgets/panelStates.tsx";
import {
  ACCOUNTS_PANEL,
  accountDetailCommand,
  accountDetailPanel,
  type Detail,
  handleOf,
  invoiceName,
  paidAmount,
} from "./accountFacts.tsx";
import {
  type AccountActionForm,
  buildActionRequest,
  chosenInvoice,
  earlierRefundsInWords,
  emailConfirmed,
  emptyActionForm,
  moneyMoved,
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
  const [refunded, setRefunded] = useState<string>();
  const panel = usePanel(accountDetailPanel(props.accountId));
  const isInDoubt = useDoubts((doubts) => props.accountId in doubts);
  return (
    <>
      <div className="console-row account-actions">
        {visibleAccountActions(props.detail).map((action) => (
          <Button
            key={action.id}
            size="small"
            variant={action.destructive ? "danger" : "secondary"}
            disabled={isInDoubt && action.id === "refund_invoice"}
            onClick={() => {
              setOpen(action);
              setRefunded(undefined);
            }}
          >
            {action.label}
          </Button>
        ))}
        {open && (
          <ActionDialog
            {...props}
            action={open}
            onRefunded={setRefunded}
            onClose={() => setOpen(undefined)}
          />
        )}
      </div>
      {refunded && <Alert tone="success">Refunded {refunded}.</Alert>}
      {!open && <DoubtNotice subject={props.accountId} panel={panel} />}
    </>
  );
}

interface ActionDialogProps extends AccountProps {
  action: OperatorAction;
  onRefunded: (refund?: string) => void;
  onClose: () => void;
}

function ActionDialog({ accountId, detail, action, onRefunded, onClose }: ActionDialogProps) {
  const [typed, setTyped] = useState(() => emptyActionForm(detail));
  // An invoice that can no longer be refunded is no longer chosen, and no other in its place.
  const form = { ...typed, invoiceId: chosenInvoice(detail, typed)?.id ?? "" };
  const [typedEmail, setTypedEmail] = useState("");
  const [problem, setProblem] = useState<string | null>(null);
  const [working, setWorking] = useState(false);

  const { load, updateRow } = useDeveloperStore.getState();
  const isRefund = action.id === "refund_invoice";
  const account = detail.account ?? {};
  const email = account.email ?? "";
  const refund = refundInWords(detail, form);

  const bind = (key: Exclude<keyof AccountActionForm, "developer">) => ({
    value: form[key],
    onChange(text: string) {
      setTyped({ ...typed, [key]: text });
      setProblem(null);
    },
  });

  async function confirm() {
    const request = buildActionRequest(action.id, form);
    if (typeof request === "string") return setProblem(request);
    setWorking(true);
    const [panel, read] = [accountDetailPanel(accountId), accountDetailCommand(accountId)];
    const obstacle = isRefund ? await whyNotYet(panel, read, moneyMoved, { canWait: true }) : null;
    setProblem(obstacle);
    if (!obstacle) {
      const command = { type: "developer.accounts.action", account_id: accountId, request } as const;
      const send = () => load(panel, command);
      const reply = await (isRefund ? sendOnce(accountId, `Refund of ${refund}`, command, send) : send());
      if (reply.ok) {
        updateRow(ACCOUNTS_PANEL, (reply.payload as Detail).account ?? {});
        if (isRefund) onRefunded(refund);
        return onClose();
      }
      // It was refused because the account has changed, or it may have been carried out: the account tells.
      void load(panel, read);
      // The page tells of a refund in doubt, and has the ledger to look at.
      if (isRefund && reply.isUnclear) return onClose();
      setProblem(reply.message);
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
            disabled={action.confirmedByEmail && !emailConfirmed(email, typedEmail)}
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
            <Field label="Invoice" hint={earlierRefundsInWords(detail, form)}>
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
        <div key={problem} ref={bringIntoView}>
          <Failure message={problem} />
        </div>
      </div>
    </Dialog>
  );
}
