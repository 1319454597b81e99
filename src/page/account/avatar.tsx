import { type ReactNode, useState } from "react";
import "./avatar.css";

interface AvatarProps {
  image: string | null | undefined;
  size: number;
  /** Stands in where there is no picture, or it does not load. */
  children: ReactNode;
}

export function Avatar({ image, size, children }: AvatarProps) {
  const [failed, setFailed] = useState<string>();
  return (
    <span className="avatar" style={{ width: size, height: size, fontSize: size * 0.42 }} aria-hidden>
      {image && image !== failed ? (
        <img src={image} alt="" referrerPolicy="no-referrer" onError={() => setFailed(image)} />
      ) : (
        children
      )}
    </span>
  );
}

/** A whole character, also of a name that begins with an emoji. */
export const initialOf = (name: string | null | undefined): string | undefined =>
  [...(name?.trim() ?? "")][0]?.toUpperCase();
