import { ArrowUpRight, BookOpen, Bot, FlaskConical, List, RotateCcw } from "lucide-react";
import { Card } from "../ui/index.ts";

/** A setting of the build. */
const PARTNER_ADDRESS: string = import.meta.env.VELMORA_RELEASE_PARTNER_URL || "https://velmora.app/ondrel";

const FEATURES = [
  ["Journaling", BookOpen],
  ["Backtesting", FlaskConical],
  ["Agents", Bot],
  ["Replay", RotateCcw],
  ["Resources", List],
] as const;

/** The partner's offer. The main window hands its link to the system's browser. */
export const OndrelPromo = () => (
  <Card className="partner" aria-label="Ondrel offer">
    <header>
      <img src="brand/ondrel-logo.png" alt="Ondrel logo" width={20} height={20} />
      <strong>Ondrel</strong>
      <span className="partner-offer vl-eyebrow">EXCLUSIVE OFFER</span>
    </header>
    <div>
      <h2>
        Velmora users get <span>10% off</span> Ondrel.
      </h2>
      <p className="vl-muted">Turn your trading history into your next insight.</p>
    </div>
    <ul>
      {FEATURES.map(([name, Icon]) => (
        <li key={name}>
          <Icon aria-hidden />
          {name}
        </li>
      ))}
    </ul>
    <a className="vl-button vl-button--secondary" href={PARTNER_ADDRESS} target="_blank" rel="noreferrer">
      Explore Ondrel
      <ArrowUpRight aria-hidden />
    </a>
  </Card>
);
