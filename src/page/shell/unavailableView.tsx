import { Hammer } from "lucide-react";
import type { ReactNode } from "react";
import { EmptyState } from "../ui/index.ts";

/** Holds the place of a screen that this build does not have. */
export function UnavailableView({ name, action }: { name: string; action?: ReactNode }) {
  return (
    <EmptyState icon={<Hammer />} title={`${name} is not available in this build`} action={action}>
      Nothing you recorded is affected: your clips stay in the library.
    </EmptyState>
  );
}
