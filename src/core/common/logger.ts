/** Writes events: a snake_case name and the facts that belong to it, or a sentence. Never throws. */
export interface Logger {
  info(event: string, fields?: LogFields): void;
  warn(event: string, fields?: LogFields): void;
  error(event: string, fields?: LogFields): void;
}
type LogFields = Record<string, unknown>;

/** One console line per event: the area in square brackets, the event's name and its fields as compact JSON. */
export function consoleLogger(area: string): Logger {
  const line = (event: string, fields?: LogFields) => {
    const facts = fields && Object.keys(fields).length > 0 ? ` ${toJson(fields)}` : "";
    return `[${area}] ${event}${facts}`;
  };
  return {
    info: (event, fields) => console.info(line(event, fields)),
    warn: (event, fields) => console.warn(line(event, fields)),
    error: (event, fields) => console.error(line(event, fields)),
  };
}

export const silentLogger: Logger = { info() {}, warn() {}, error() {} };

function toJson(fields: LogFields): string {
  try {
    return JSON.stringify(fields);
  } catch {
    return '"(fields that are no JSON)"';
  }
}
