import { create } from "zustand";
import { useShallow } from "zustand/react/shallow";
import { captureActions } from "./actions/captureActions.ts";
import { clipActions } from "./actions/clipActions.ts";
import { cloudClipActions } from "./actions/cloudClipActions.ts";
import { diagnosticsActions } from "./actions/diagnosticsActions.ts";
import { exportActions } from "./actions/exportActions.ts";
import { layoutActions } from "./actions/layoutActions.ts";
import { mergeActions } from "./actions/mergeActions.ts";
import { permissionActions } from "./actions/permissionActions.ts";
import { settingsActions } from "./actions/settingsActions.ts";
import { sourceActions } from "./actions/sourceActions.ts";
import { startupActions } from "./startup.ts";
import { type AppStoreState, initialFields } from "./state.ts";
import { keepUnsavedLayout } from "./unsavedLayout.ts";

export const useVelmoraStore = create<AppStoreState>((set, get) => ({
  ...initialFields(),
  ...startupActions(set, get),
  ...sourceActions(set, get),
  ...captureActions(set, get),
  ...settingsActions(set, get),
  ...permissionActions(set, get),
  ...diagnosticsActions(set, get),
  ...clipActions(set, get),
  ...cloudClipActions(set, get),
  ...mergeActions(set, get),
  ...exportActions(set, get),
  ...layoutActions(set, get),
}));

useVelmoraStore.subscribe((now, before) => {
  if (now.layoutDraft !== before.layoutDraft || now.boot?.layouts !== before.boot?.layouts)
    keepUnsavedLayout(now);
});

/** These fields and actions of the store; the component redraws when one of them changes. */
export const useStoreFields = <Name extends keyof AppStoreState>(...names: Name[]) =>
  useVelmoraStore(
    useShallow(
      (state) => Object.fromEntries(names.map((name) => [name, state[name]])) as Pick<AppStoreState, Name>,
    ),
  );
