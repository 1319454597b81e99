import { Sparkles } from "lucide-react";
import { useState } from "react";
import { AUTO_EDIT_SPEEDS, type AutoEditOptions } from "#contract/desktopApi.ts";
import { AUTO_EDIT_MAX_SECONDS, AUTO_EDIT_MIN_SECONDS } from "#contract/requests.ts";
import { maximumPreviewPlaybackRate } from "#model/editing/segmentProxy.ts";
import { useVelmoraStore } from "../../../store/index.ts";
import { Button, Dialog, Field, FieldError, Input, ToggleSetting } from "../../../ui/index.ts";
import { useEditor, useScreen } from "../context.ts";

const AUTO_EDIT_LENGTH_OPTIONS = [
  { preset: "veryShort", label: "Very short", seconds: 15, hint: "15 s · TikTok, Shorts, Reels" },
  { preset: "short", label: "Short", seconds: 30, hint: "30 s · the one that fits anywhere" },
  { preset: "medium", label: "Medium", seconds: 60, hint: "1 min · room for the whole move" },
  { preset: "long", label: "Long", seconds: 120, hint: "2 min · a walkthrough of the trade" },
  {
    preset: "custom",
    label: "Custom",
    seconds: undefined,
    hint: `${AUTO_EDIT_MIN_SECONDS} to ${AUTO_EDIT_MAX_SECONDS} seconds`,
  },
] as const;

interface AutoEditChoice extends AutoEditOptions {
  preset: (typeof AUTO_EDIT_LENGTH_OPTIONS)[number]["preset"];
}

/** Remembered for every clip until the page is loaded again. */
let lastAutoEditChoice: AutoEditChoice = {
  preset: "short",
  targetSeconds: 30,
  slowNearLevels: true,
  keepEventsRealTime: true,
  maxSpeed: 100,
};

function customSecondsProblem(text: string): string | undefined {
  const seconds = Number(text);
  if (!text.trim()) return "Type how long the clip should be, in seconds.";
  if (!Number.isFinite(seconds)) return "That is not a number of seconds.";
  if (seconds < AUTO_EDIT_MIN_SECONDS)
    return `The shortest Auto Edit can make is ${AUTO_EDIT_MIN_SECONDS} seconds.`;
  if (seconds > AUTO_EDIT_MAX_SECONDS)
    return `The longest Auto Edit can make is ${AUTO_EDIT_MAX_SECONDS} seconds.`;
  return undefined;
}

export function AutoEditDialog() {
  const editor = useEditor();
  const dataSource = useScreen((state) => state.autoEditDataSource);
  const playable = maximumPreviewPlaybackRate(useVelmoraStore(({ boot }) => boot!.platform));
  const [choice, setChoice] = useState(lastAutoEditChoice);
  const [custom, setCustom] = useState(String(choice.targetSeconds));
  const [problem, setProblem] = useState<string>();
  const choose = (patch: Partial<AutoEditChoice>) => setChoice({ ...choice, ...patch });

  const remember = () => {
    const { seconds } = AUTO_EDIT_LENGTH_OPTIONS.find(({ preset }) => preset === choice.preset)!;
    const typed = custom.trim() && Number.isFinite(Number(custom)) ? Number(custom) : choice.targetSeconds;
    lastAutoEditChoice = { ...choice, targetSeconds: seconds ?? typed };
    return lastAutoEditChoice;
  };
  const cancel = () => {
    remember();
    editor.showDialog(undefined);
  };
  const run = () => {
    const found = choice.preset === "custom" ? customSecondsProblem(custom) : undefined;
    if (found) return setProblem(found);
    const { preset: _, ...options } = remember();
    void editor.runAutoEdit(options);
  };

  return (
    <Dialog
      title="Auto Edit"
      description="Velmora reads the trade and cuts it down to the length you want, so your own cuts are replaced. Your captions, regions and camera stay where they are."
      className="ce-dialog"
      onKey={({ key }) => key === "Escape" && cancel()}
      footer={
        <>
          <Button onClick={cancel}>Cancel</Button>
          <Button variant="primary" icon={<Sparkles />} onClick={run}>
            Auto Edit
          </Button>
        </>
      }
    >
      <fieldset className="ce-group">
        <legend>Desired length</legend>
        <div className="ce-options ce-options--lengths">
          {AUTO_EDIT_LENGTH_OPTIONS.map(({ preset, label, hint }) => (
            <button
              key={preset}
              type="button"
              aria-pressed={preset === choice.preset}
              onClick={() => choose({ preset })}
            >
              <strong>{label}</strong> <small>{hint}</small>
            </button>
          ))}
        </div>
        {choice.preset === "custom" && (
          <Field label="Seconds">
            {(id) => (
              <Input
                id={id}
                type="number"
                min={AUTO_EDIT_MIN_SECONDS}
                max={AUTO_EDIT_MAX_SECONDS}
                step={1}
                value={custom}
                onChange={(event) => {
                  setCustom(event.target.value);
                  setProblem(undefined);
                }}
              />
            )}
          </Field>
        )}
      </fieldset>
      <div>
        <ToggleSetting
          label="Slow down near your target and stop"
          description="The seconds where price came closest play at real speed or slower."
          checked={choice.slowNearLevels}
          onChange={(slowNearLevels) => choose({ slowNearLevels })}
        />
        <ToggleSetting
          label="Keep entry and exit at real speed"
          description="Entries, adds, partials and the exit never leave 1x."
          checked={choice.keepEventsRealTime}
          onChange={(keepEventsRealTime) => choose({ keepEventsRealTime })}
        />
      </div>
      <fieldset className="ce-group">
        <legend>Fastest speed</legend>
        <div className="ce-options">
          {AUTO_EDIT_SPEEDS.map((maxSpeed) => (
            <button
              key={maxSpeed}
              type="button"
              aria-pressed={maxSpeed === choice.maxSpeed}
              onClick={() => choose({ maxSpeed })}
            >
              <strong>{maxSpeed}x</strong> {maxSpeed <= playable && <small>previews instantly</small>}
            </button>
          ))}
        </div>
      </fieldset>
      {dataSource && <p className="ce-note">{dataSource}</p>}
      {problem && (
        <FieldError ref={(line) => line?.scrollIntoView({ block: "nearest" })}>{problem}</FieldError>
      )}
    </Dialog>
  );
}
