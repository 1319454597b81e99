import type { ReactNode } from "react";

/** A row of the inspector under a caption. Its controls carry their own names. */
export const Labelled = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="designer-labelled">
    <span>{label}</span>
    <div>{children}</div>
  </div>
);
