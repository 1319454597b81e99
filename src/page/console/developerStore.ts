import { create } from "zustand";
import type { DeveloperCommand } from "#contract/account/commands.ts";
import type { DeveloperFilter } from "#contract/account/staff.ts";
import type { Unchecked } from "#contract/account/staffAnswers.ts";
import { type Reply, sendStaffCommand } from "./staffCommands.ts";
import type { DeveloperTab } from "./tabList.ts";
import type { FilterForm } from "./timeRange.ts";

export interface DeveloperPanel<Answer = unknown> {
  /** The last good answer; it stays through later reads and their failures. */
  data: Unchecked<Answer> | null;
  /** The filter that `data` was read with. */
  filter?: DeveloperFilter;
  loading: boolean;
  error: string | null;
  loadedAt: number | null;
}

/** What the JSON drawer shows. */
interface Selection {
  title: string;
  record: unknown;
}

interface DeveloperState {
  tab: DeveloperTab;
  /** What the tabs' filter bars say, applied or not. */
  forms: Partial<Record<DeveloperTab, FilterForm>>;
  panels: Record<string, DeveloperPanel>;
  selection: Selection | null;

  setTab(tab: DeveloperTab): void;
  /** Keys without a value are left out of the form. */
  setForm(tab: DeveloperTab, form: FilterForm): void;
  load(id: string, command: DeveloperCommand): Promise<Reply>;
  loadMore(id: string, command: DeveloperCommand): Promise<Reply>;
  /** Changes a row that the panel holds to what its record has become. */
  updateRow(id: string, record: { id?: string | null }): void;
  clearPanel(id: string): void;
  select(selection: Selection | null): void;
  /** Reads a record and shows it, or why it could not be read, in the drawer. */
  inspect(title: string, command: DeveloperCommand): Promise<void>;
}

const EMPTY_PANEL: DeveloperPanel<never> = { data: null, loading: false, error: null, loadedAt: null };
const DRAWER = "drawer";

/** The latest request of each panel, and of the drawer. Answers to earlier ones are dropped. */
const awaited = new Map<string, symbol>();

export const useDeveloperStore = create<DeveloperState>((set, get) => {
  const changePanel = (id: string, change: Partial<DeveloperPanel>) =>
    set(({ panels }) => ({ panels: { ...panels, [id]: { ...EMPTY_PANEL, ...panels[id], ...change } } }));

  async function ask(target: string, command: DeveloperCommand, use: (reply: Reply) => void) {
    const request = Symbol();
    awaited.set(target, request);
    const reply = await sendStaffCommand(command);
    if (awaited.get(target) === request) use(reply);
    return reply;
  }

  function fill(id: string, command: DeveloperCommand, dataOf: (payload: unknown) => unknown) {
    changePanel(id, { loading: true, error: null });
    return ask(id, command, (reply) => {
      if (reply.ok)
        changePanel(id, {
          data: dataOf(reply.payload),
          filter: "filter" in command ? command.filter : undefined,
          loading: false,
          error: null,
          loadedAt: Date.now(),
        });
      else changePanel(id, { loading: false, error: reply.message });
    });
  }

  return {
    tab: "overview",
    forms: {},
    panels: {},
    selection: null,

    setTab: (tab) => set({ tab }),
    setForm(tab, form) {
      const filled = Object.fromEntries(Object.entries(form).filter(([, value]) => hasValue(value)));
      set({ forms: { ...get().forms, [tab]: filled as FilterForm } });
    },
    load: (id, command) => fill(id, command, (payload) => payload),
    loadMore: (id, command) => fill(id, command, (payload) => appendRows(get().panels[id]?.data, payload)),
    updateRow(id, record) {
      const page = get().panels[id]?.data as { rows?: unknown } | null | undefined;
      if (!Array.isArray(page?.rows)) return;
      const rows = page.rows.map((row) => (row?.id === record.id ? { ...row, ...record } : row));
      changePanel(id, { data: { ...page, rows } });
    },
    clearPanel(id) {
      awaited.delete(id);
      const { [id]: _, ...panels } = get().panels;
      set({ panels });
    },
    select(selection) {
      awaited.delete(DRAWER);
      set({ selection });
    },
    async inspect(title, command) {
      await ask(DRAWER, command, (reply) =>
        set({ selection: { title, record: reply.ok ? reply.payload : { error: reply.message } } }),
      );
    },
  };
});

const UNREAD_PANEL: DeveloperPanel<never> = { ...EMPTY_PANEL, loading: true };

/** Whoever shows a panel also reads it, so one that is not there yet counts as loading. */
export const usePanel = <Answer>(id: string) =>
  useDeveloperStore((state) => state.panels[id] ?? UNREAD_PANEL) as DeveloperPanel<Answer>;

export const showRecord = (title: string, record: unknown): void =>
  useDeveloperStore.getState().select({ title, record });

const hasValue = (value: unknown) =>
  Array.isArray(value) ? value.length > 0 : value != null && value !== "";

function appendRows(previous: unknown, next: unknown): unknown {
  const [held, added] = [previous, next].map((page) => (page as { rows?: unknown } | null)?.rows);
  return Array.isArray(held) && Array.isArray(added)
    ? { ...(next as object), rows: [...held, ...added] }
    : next;
}
