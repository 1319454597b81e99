import "./progress.css";

/** An endless ring, beside a text or in place of an icon. */
export const Spinner = () => <span className="vl-spinner" aria-hidden />;

export interface ProgressProps {
  /** From 0 to 1; without it the bar moves without end. */
  ratio?: number;
  label: string;
  /** Read out in place of the percentage. */
  detail?: string;
}

export function Progress({ ratio, label, detail }: ProgressProps) {
  return (
    <progress className="vl-progress" aria-label={label} aria-valuetext={detail} max={1} value={ratio} />
  );
}
