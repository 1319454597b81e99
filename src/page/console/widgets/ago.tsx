import { useNow } from "../../ui/index.ts";
import { formatRelative, type Maybe } from "../formats.ts";

const LOOK_AGAIN_MS = 20_000;

/** How long ago something happened, also when the page has been open for hours. */
export const Ago = ({ time }: { time: Maybe<string> }) => formatRelative(time, useNow(LOOK_AGAIN_MS));
