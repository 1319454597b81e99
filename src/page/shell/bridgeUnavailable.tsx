/*
 * Shows a fixed alert page for a window in which the bridge script did not run. It takes no props,
 * reads no store and makes no desktop call, so it needs nothing from the core to draw. The text
 * first tells this failure apart from a missing macOS permission, then leads from a rebuild to the
 * built core and its console.
 */
import { Terminal, TriangleAlert } from "lucide-react";
import { Alert, Card, Tile } from "../ui/index.ts";
import "./bridgeUnavailable.css";

/** The page without its core: someone built it wrongly or opened it in an ordinary browser. */
export function BridgeUnavailable() {
  // A value that comes from the core cannot be shown here, because the bridge that would carry it
  // is what is missing. The commands and the path `dist/node/main.js` are written out by hand, so
  // they have to be changed together with the build.
  return (
    <div className="bridge-missing" role="alert">
      <div className="bridge-missing-column">
        <Tile>
          <TriangleAlert />
        </Tile>
        <h1>The page’s bridge to the core failed to load</h1>
        <p>
          The bridge script did not run, so <code>window.velmora</code> does not exist and this window has no
          connection to the Velmora core process. Nothing is being captured and no macOS status has been read.
        </p>
        <Alert tone="warning" title="This is a build problem, not a permission problem.">
          Screen Recording, Accessibility and the capture helper are not involved. The page never received the
          bridge script, so every desktop call is missing. Granting or re-granting macOS privacy access will
          not change this screen.
        </Alert>
        <Card title="How to rebuild">
          <ol>
            <li>
              Quit Velmora. From the project root run <code>npm ci</code> and then <code>npm start</code>,
              which builds the bridge script anew.
            </li>
            <li>
              Confirm with <code>ls dist/node/main.js</code> that the built core exists: it carries the bridge
              script. A window loads that only as a classic script; as a module it fails with “Cannot use
              import statement outside a module”.
            </li>
            <li>
              Start the application again and read the core process’s console: a bridge that fails to load is
              reported there word for word on a line of its own, and that text is the real cause.
            </li>
          </ol>
        </Card>
        <p className="bridge-missing-foot">
          <Terminal aria-hidden />
          No sample sources, permissions or clips are substituted while the bridge is missing.
        </p>
      </div>
    </div>
  );
}
