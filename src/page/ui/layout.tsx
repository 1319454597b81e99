import type { ComponentProps, ReactNode } from "react";
import { classes } from "./classes.ts";
import "./layout.css";

export interface PageProps {
  eyebrow?: ReactNode;
  title: string;
  description?: ReactNode;
  actions?: ReactNode;
  /** "reading" keeps lines short, for settings and texts; "wide" uses the whole window. */
  width?: "reading" | "wide";
  children: ReactNode;
}

/** A workspace view: its heading with the actions that concern all of it, and its content. */
export function Page({ eyebrow, title, description, actions, width = "wide", children }: PageProps) {
  return (
    <div className={`vl-page vl-page--${width}`}>
      <header className="vl-page-header">
        <div>
          {eyebrow && <span className="vl-eyebrow">{eyebrow}</span>}
          <h1>{title}</h1>
          {description && <p>{description}</p>}
        </div>
        {actions && <div className="vl-actions">{actions}</div>}
      </header>
      {children}
    </div>
  );
}

export interface CardProps extends Omit<ComponentProps<"section">, "title"> {
  title?: string;
  icon?: ReactNode;
  /** Stands after the title. */
  help?: ReactNode;
  description?: ReactNode;
  actions?: ReactNode;
  /** "roomy" has a larger title, to stand above settings, whose own labels are bold too. */
  density?: "roomy";
}

export function Card({
  title,
  icon,
  help,
  description,
  actions,
  density,
  className,
  children,
  ...rest
}: CardProps) {
  return (
    <section className={classes("vl-card", density && `vl-card--${density}`, className)} {...rest}>
      {(title || actions) && (
        <header className="vl-card-header">
          {icon && <Tile size="small">{icon}</Tile>}
          <div>
            {title && <h2>{title}</h2>} {help}
            {description && <p>{description}</p>}
          </div>
          {actions && <div className="vl-actions">{actions}</div>}
        </header>
      )}
      {children}
    </section>
  );
}

export interface TileProps {
  size?: "small";
  tone?: "success" | "error";
  /** An icon. */
  children: ReactNode;
}

/** The framed square behind an icon that stands beside or above a heading. */
export const Tile = ({ size, tone, children }: TileProps) => (
  <span className={classes("vl-tile", size && `vl-tile--${size}`, tone && `vl-tile--${tone}`)} aria-hidden>
    {children}
  </span>
);

export interface EmptyStateProps {
  icon: ReactNode;
  title: string;
  action?: ReactNode;
  children?: ReactNode;
}

/** Says why a place has nothing to show, and what to do about it. */
export function EmptyState({ icon, title, action, children }: EmptyStateProps) {
  return (
    <div className="vl-empty">
      <Tile>{icon}</Tile>
      <h2>{title}</h2>
      {children && <div className="vl-empty-text">{children}</div>}
      {action}
    </div>
  );
}

export type BadgeTone =
  "neutral" | "info" | "success" | "done" | "warning" | "destructive" | "violet" | "bright" | "outline";

export interface BadgeProps {
  tone?: BadgeTone;
  /** Keeps it readable over a picture. */
  solid?: boolean;
  children: ReactNode;
}

export function Badge({ tone = "neutral", solid, children }: BadgeProps) {
  return (
    <span className={classes(`vl-badge vl-badge--${tone}`, solid && "vl-badge--solid")}>{children}</span>
  );
}
