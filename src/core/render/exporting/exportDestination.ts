import { join } from "node:path";
import { buildExportFileName, type ExportNameInput } from "#model/exporting/exportName.ts";
import { assertSafeAbsoluteMp4Path, assertSafeExportDirectory } from "../programs/mediaPaths.ts";

export interface ExportDestination {
  directory: string;
  fileName: string;
  outputPath: string;
}

export function resolveExportOutputPath(input: ExportNameInput & { directory: string }): ExportDestination {
  const directory = assertSafeExportDirectory(input.directory);
  const fileName = buildExportFileName(input);
  const outputPath = join(directory, fileName);
  assertSafeAbsoluteMp4Path(outputPath, "Output path");
  return { directory, fileName, outputPath };
}
