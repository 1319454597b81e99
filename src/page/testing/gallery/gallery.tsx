import {
  Camera,
  Check,
  Circle,
  Copy,
  Download,
  Ellipsis,
  Film,
  Pencil,
  Play,
  Search,
  Settings2,
  Trash2,
  X,
} from "lucide-react";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import {
  Alert,
  Badge,
  Button,
  Card,
  type CardProps,
  Dialog,
  EmptyState,
  Field,
  FieldGroup,
  IconButton,
  Input,
  Menu,
  NumberField,
  Page,
  PillTabs,
  Popover,
  Progress,
  SearchField,
  Select,
  Setting,
  SliderField,
  Spinner,
  Switch,
  TextArea,
  Tile,
  ToggleSetting,
  tabPanelProps,
} from "../../ui/index.ts";
import "./gallery.css";

const Section = ({ children, ...props }: CardProps) => (
  <Card {...props}>
    <div className="gallery-stack">{children}</div>
  </Card>
);

/** Every widget in every state, side by side. Served by the development server at /testing/gallery/ only. */
function Gallery() {
  const [dialog, setDialog] = useState<"small" | "medium" | "busy">();
  const [tab, setTab] = useState("recording");
  const [mode, setMode] = useState("on-trade");
  const [on, setOn] = useState(true);
  const [x, setX] = useState(0.045);
  const [shape, setShape] = useState(0.25);
  const [search, setSearch] = useState("");
  const nothing = () => {};

  return (
    <div className="gallery">
      <Page
        title="Widgets"
        description="Every widget in every state."
        actions={
          <>
            <Button>Secondary action</Button>
            <Button variant="primary" icon={<Circle fill="currentColor" />}>
              Start session
            </Button>
          </>
        }
      >
        <div className="gallery-grid">
          <Section title="Buttons" description="One primary action on a screen.">
            {(["primary", "secondary", "ghost", "danger"] as const).map((variant) => (
              <div className="gallery-row" key={variant}>
                <Button variant={variant} size="large">
                  Large
                </Button>
                <Button variant={variant} icon={<Download />}>
                  Export
                </Button>
                <Button variant={variant} size="small" icon={<Copy />}>
                  Copy
                </Button>
                <Button variant={variant} busy>
                  Saving…
                </Button>
                <Button variant={variant} disabled>
                  Disabled
                </Button>
                <Button variant={variant} density="compact">
                  Compact
                </Button>
                <Button variant={variant} size="tiny">
                  Tiny
                </Button>
                <Button variant={variant} tone="heading" icon={<Copy />}>
                  Heading
                </Button>
                <IconButton label={`Settings, ${variant}`} variant={variant}>
                  <Settings2 />
                </IconButton>
                <IconButton label={`Play, ${variant}`} variant={variant} round>
                  <Play fill="currentColor" />
                </IconButton>
              </div>
            ))}
          </Section>

          <Section title="Menus, popovers, dialogs">
            <div className="gallery-row">
              <Menu
                label="Clip actions"
                trigger={(props) => (
                  <IconButton label="More actions" variant="secondary" {...props}>
                    <Ellipsis />
                  </IconButton>
                )}
                items={[
                  { label: "Open in editor", icon: <Pencil />, hint: "Enter", onSelect: nothing },
                  { label: "Export", icon: <Download />, onSelect: nothing },
                  { label: "Show in folder", icon: <Search />, disabled: true, onSelect: nothing },
                  {
                    label: "Delete clip",
                    icon: <Trash2 />,
                    danger: true,
                    onSelect: nothing,
                  },
                ]}
              />
              <Menu
                label="Sort"
                trigger={(props) => <Button {...props}>Sort: newest</Button>}
                items={["Newest", "Oldest", "Largest profit"].map((label, index) => ({
                  label,
                  checked: index === 0,
                  onSelect: nothing,
                }))}
              />
              <Popover label="Filters" trigger={(props) => <Button {...props}>Filters</Button>}>
                {(close) => (
                  <div className="gallery-row">
                    Only trades with a profit
                    <Button size="small" onClick={close}>
                      Apply
                    </Button>
                  </div>
                )}
              </Popover>
              <Button onClick={() => setDialog("small")}>Small dialog</Button>
              <Button onClick={() => setDialog("medium")}>Dialog</Button>
              <Button onClick={() => setDialog("busy")}>Busy dialog</Button>
            </div>
            <PillTabs
              label="Settings"
              idPrefix="gallery"
              active={tab}
              onSelect={setTab}
              tabs={[
                { id: "recording", label: "Recording", icon: <Camera /> },
                { id: "automation", label: "Automation" },
                { id: "account", label: "Account" },
              ]}
            />
            <div {...tabPanelProps("gallery", "recording", tab)} className="vl-muted">
              How the next session records.
            </div>
            <div {...tabPanelProps("gallery", "automation", tab)} className="vl-muted">
              What happens when a trade ends.
            </div>
            <div {...tabPanelProps("gallery", "account", tab)} className="vl-muted">
              Who you are.
            </div>
          </Section>

          <Section title="Settings">
            <div>
              <ToggleSetting
                label="Camera"
                description="Your camera records to its own file in the Velmora webcam folder."
                checked={on}
                onChange={setOn}
              />
              <ToggleSetting
                label="Export every finished trade"
                description="Clips are ready when you are."
                checked={false}
                onChange={nothing}
              />
              <ToggleSetting
                label="Microphone"
                description="This cannot change while a session is running."
                checked
                disabled
                onChange={nothing}
              />
              <Setting icon={<Camera />} label="Face cam" description="More than on or off.">
                <Badge tone="success">Granted</Badge>
              </Setting>
            </div>
            <div>
              <ToggleSetting
                density="compact"
                label="Compact"
                description="One of many."
                checked
                onChange={nothing}
              />
              <ToggleSetting density="compact" label="Compact" checked={false} onChange={nothing} />
              <ToggleSetting
                density="roomy"
                label="Roomy"
                description="Heads its card."
                checked
                onChange={nothing}
              />
            </div>
            <div className="gallery-row">
              <Switch label="On" checked onChange={nothing} />
              <Switch label="Off" checked={false} onChange={nothing} />
              <Switch label="On, disabled" checked disabled onChange={nothing} />
              <Switch label="Off, disabled" checked={false} disabled onChange={nothing} />
            </div>
          </Section>

          <Section title="Fields">
            <SearchField label="Search clips" value={search} onChange={setSearch} />
            <div className="gallery-pair">
              <Field label="Recording mode" hint="On trade keeps nothing before the entry.">
                {(id) => (
                  <Select
                    id={id}
                    value={mode}
                    onChange={setMode}
                    options={[
                      { value: "on-trade", label: "On trade" },
                      { value: "rolling", label: "Rolling buffer" },
                    ]}
                  />
                )}
              </Field>
              <Field label="Display name" error="A name has at least two letters.">
                {(id) => <Input id={id} defaultValue="J" aria-invalid />}
              </Field>
              <Field label="Account" density="compact">
                {(id) => <Input id={id} placeholder="One of many" />}
              </Field>
              <Field label="Email" density="roomy">
                {(id) => <Input id={id} placeholder="One of few" />}
              </Field>
              <Field label="Hex" inline error="Use a colour like #ff453a.">
                {(id) => <Input id={id} defaultValue="red" aria-invalid />}
              </Field>
              <Field label="Bio" hint="12/160">
                {(id) => <TextArea id={id} rows={2} defaultValue="Futures, NY." />}
              </Field>
              <FieldGroup label="On screen">
                <Input type="number" aria-label="Start" defaultValue={0} />
                <Input type="number" aria-label="End" defaultValue={6} />
              </FieldGroup>
              <NumberField label="X" value={x} onChange={setX} />
              <NumberField label="Width" value={0.5} min={0.02} onChange={nothing} />
            </div>
            <SliderField
              label="Shape"
              value={shape}
              min={0}
              max={0.5}
              step={0.01}
              format={(value) =>
                value >= 0.5 ? "Circle" : value <= 0 ? "Square" : `${Math.round(value * 100)}%`
              }
              onChange={setShape}
            />
            <SliderField
              label="Disabled"
              value={1}
              min={0}
              max={2}
              step={1}
              format={String}
              disabled
              onChange={nothing}
            />
          </Section>

          <Section title="Messages">
            <Alert title="Screen Recording is off." action={<Button size="small">Open settings</Button>}>
              Velmora cannot inspect the selected window.
            </Alert>
            <Alert tone="success">Clip saved to your library.</Alert>
            <Alert tone="warning" title="Only 12.4 s are on disk.">
              The buffer fills while the session runs.
            </Alert>
            <Alert tone="error" title="The export failed." action={<Button size="small">Try again</Button>}>
              There is not enough space left on this disk.
            </Alert>
          </Section>

          <Section title="Status">
            <div className="gallery-row">
              <Badge>128</Badge>
              <Badge tone="info">Rendering 43%</Badge>
              <Badge tone="success">Long</Badge>
              <Badge tone="done">Ready</Badge>
              <Badge tone="warning">Raw capture</Badge>
              <Badge tone="destructive">Failed</Badge>
              <Badge tone="violet">accounts</Badge>
              <Badge tone="bright">returning</Badge>
              <Badge tone="outline">audit</Badge>
              <Badge solid tone="success">
                over a picture
              </Badge>
            </div>
            <div className="gallery-row">
              <span className="vl-dot vl-dot--ready" />
              ready
              <span className="vl-dot vl-dot--active" />
              active
              <span className="vl-dot vl-dot--active vl-dot--pulse" />
              busy
              <span className="vl-dot vl-dot--error" />
              error
              <span className="vl-dot vl-dot--idle" />
              idle
              <Spinner />
            </div>
            <div className="gallery-row">
              <Tile size="small">
                <Film />
              </Tile>
              <Tile size="small" tone="success">
                <Check />
              </Tile>
              <Tile size="small" tone="error">
                <X />
              </Tile>
            </div>
            <div className="gallery-row vl-num">
              <strong className="vl-profit">+$1,240.50</strong>
              <strong className="vl-loss">−$318.25</strong>
              <span className="vl-muted">— no result</span>
            </div>
            <Progress label="Export" ratio={0.43} />
            <Progress label="Upload" ratio={1} />
            <Progress label="Preparing" />
            <div className="vl-skeleton gallery-skeleton">&nbsp;</div>
          </Section>

          <Section>
            <EmptyState
              icon={<Film />}
              title="No clips yet"
              action={<Button variant="primary">Start session</Button>}
            >
              Start a session and take a trade. Its clip appears here as soon as the trade is closed.
            </EmptyState>
          </Section>
        </div>
      </Page>

      {dialog && (
        <Dialog
          title={dialog === "small" ? "Delete this clip?" : "Export clip"}
          mark={dialog === "medium" && <Film />}
          description={dialog === "small" ? undefined : "ES · Long · 1 contract"}
          size={dialog === "small" ? "small" : "medium"}
          busy={dialog === "busy"}
          onClose={() => setDialog(undefined)}
          footer={
            <>
              <Button disabled={dialog === "busy"} onClick={() => setDialog(undefined)}>
                Cancel
              </Button>
              <Button
                variant={dialog === "small" ? "danger" : "primary"}
                busy={dialog === "busy"}
                onClick={() => setDialog(undefined)}
              >
                {dialog === "small" ? "Delete clip" : "Export"}
              </Button>
            </>
          }
        >
          {dialog === "small" ? (
            <p className="vl-muted">The recording and its exports are removed from this computer.</p>
          ) : (
            <>
              <ToggleSetting
                label="Show in folder when done"
                description="Opens the export's folder."
                checked={on}
                onChange={setOn}
              />
              <Select
                value={mode}
                onChange={setMode}
                aria-label="Mode"
                options={[
                  { value: "on-trade", label: "1080p" },
                  { value: "rolling", label: "1440p" },
                ]}
              />
            </>
          )}
        </Dialog>
      )}
    </div>
  );
}

createRoot(document.getElementById("root")!).render(<Gallery />);
