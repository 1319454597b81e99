import { Check } from "lucide-react";
import { type ComponentProps, type ReactNode, useEffect, useRef, useState } from "react";

/** What the side panel's tabs are built of. */

export function Section({
  title,
  aside,
  children,
}: {
  title: string;
  aside?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section className="ce-section">
      <header>
        <h2>{title}</h2>
        <span className="vl-num">{aside}</span>
      </header>
      {children}
    </section>
  );
}

const ITEMS_AT_FIRST = 8;
const GUESSED_ITEM_PX = 72;

/** An item of a long list, empty while it is scrolled away: whatever is drawn costs time in every frame of a drag. */
export function NearbyItem({ index, children }: { index: number; children: ReactNode }) {
  const item = useRef<HTMLLIElement>(null);
  const [emptyHeight, setEmptyHeight] = useState(index < ITEMS_AT_FIRST ? undefined : GUESSED_ITEM_PX);
  useEffect(() => {
    const observer = new IntersectionObserver(
      (entries) => {
        const { isIntersecting, boundingClientRect, target } = entries.at(-1)!;
        setEmptyHeight(
          isIntersecting || target.matches(":focus-within") ? undefined : boundingClientRect.height,
        );
      },
      { root: item.current!.closest(".ce-panel-body"), rootMargin: "150px 0px" },
    );
    observer.observe(item.current!);
    return () => observer.disconnect();
  }, []);
  return (
    <li ref={item} style={{ height: emptyHeight }}>
      {emptyHeight === undefined && children}
    </li>
  );
}

interface ChoiceProps extends ComponentProps<"button"> {
  mark: ReactNode;
  label: string;
  detail: ReactNode;
  on?: boolean;
  /** Stands at the row's end, in place of the check mark of a chosen one. */
  end?: ReactNode;
}

export function Choice({ mark, label, detail, on, end, ...rest }: ChoiceProps) {
  return (
    <button type="button" className="ce-choice" aria-pressed={on} {...rest}>
      <span className="ce-mark">{mark}</span>
      <span className="ce-choice-text">
        <strong>{label}</strong>
        <small>{detail}</small>
      </span>
      {end ?? (on && <Check />)}
    </button>
  );
}

/** Labelled values, as lines or as tiles; `accent` names the one that stands out. */
export function Facts(props: { facts: Record<string, ReactNode>; accent?: string; tiles?: boolean }) {
  return (
    <dl className={props.tiles ? "ce-stats" : "ce-facts"}>
      {Object.entries(props.facts).map(([label, value]) => (
        <div key={label} data-accent={label === props.accent || undefined}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
