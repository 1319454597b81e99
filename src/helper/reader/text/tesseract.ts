/*
 * Loads the engine and its English model once, then answers a function that hands each picture to
 * the engine as a file in its own file system. All calls share one `api` and one input file.
 */
import { loadTextRecognition } from "../../runtime.ts";
import type { Recognize } from "./textReader.ts";

const NEURAL_ENGINE = 1;
const RAW_LINE = "13";

/** Text recognition that runs in the calling thread, and needs no network. */
export async function startTesseract(): Promise<Recognize> {
  const { engine, english } = await loadTextRecognition();
  engine.FS.writeFile("eng.traineddata", english);
  const api = new engine.TessBaseAPI();
  if (api.Init(null, "eng", NEURAL_ENGINE) !== 0) throw new Error("Text recognition could not start.");
  engine.FS.unlink("eng.traineddata");
  api.SetVariable("tessedit_pageseg_mode", RAW_LINE);
  api.SetVariable("tessedit_do_invert", "0");
  api.SetVariable("user_defined_dpi", "300");
  return ({ width, height, values }) => {
    // Inverting is switched off above, so the picture must arrive dark on light: 255 becomes 0,
    // which is black in a "P5" file, and 0 becomes white.
    const darkOnLight = values.map((value) => 255 - value);
    engine.FS.writeFile("/input", Buffer.concat([Buffer.from(`P5 ${width} ${height} 255\n`), darkOnLight]));
    if (api.SetImageFile(1, 0) !== 0) throw new Error("Text recognition refused a picture.");
    return { text: api.GetUTF8Text(), confidence: api.MeanTextConf() / 100 };
  };
}
