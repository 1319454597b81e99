import type { ReactNode } from "react";
import { usePicture } from "./usePicture.ts";
import "./avatar.css";

interface AvatarProps {
  image: string | null | undefined;
  size: number;
  /** Stands in where there is no picture, or it does not load. */
  children: ReactNode;
}

export function Avatar({ image, size, children }: AvatarProps) {
  const picture = usePicture(image);
  return (
    <span className="avatar" style={{ width: size, height: size, fontSize: size * 0.42 }} aria-hidden>
      {picture ? <img {...picture} alt="" referrerPolicy="no-referrer" /> : children}
    </span>
  );
}

/** The first character of a name, in upper case. An emoji counts as one character. */
export const initialOf = (name: string | null | undefined): string | undefined =>
  [...(name?.trim() ?? "")][0]?.toUpperCase();
