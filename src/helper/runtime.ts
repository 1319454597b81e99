/** Everything that the helper loads or runs from outside its own code is found here. */

/** Only the Windows core names the encoder's program. */
export const ffmpegPath = (): string => "ffmpeg";
