/*
 * Checks what becomes of an upload when one of its five requests keeps getting a bad answer. There
 * is one test for each request, and it goes down its own column of TABLE: it breaks the request,
 * counts the runs, notes the card's text, then heals the service and tries again by hand. Each
 * test has a service and a folder of its own, which is why they can run side by side.
 */
import { expect, test } from "vitest";
import { INSTALLATION, SyncRig } from "#core/cloud/sync/testing/syncRig.ts";
import { testFolder } from "#core/render/testing/testFootage.ts";
import { cloudChip } from "#page/logic/cloudStateTexts.ts";
import { type Fault, startService } from "#simulators/service/index.ts";

/** In the order of the table's columns. */
const REQUESTS = [
  "POST /v1/clips",
  "POST /v1/clips/:clipId/uploads",
  "PUT /storage/uploads/:token",
  "POST /v1/clips/:clipId/uploads/:uploadId/finalize",
  "PUT /v1/clips/:clipId/project",
];

/**
 * The three kinds differ in what the body tells: a code, a different code, or a web page without
 * one. With the same status they can lead to different outcomes, as the two rows for 404 show.
 */
const known = (status: number): Fault => ({ status, code: "upload_invalid" });
const unknown = (status: number): Fault => ({ status, code: "novel" });
const page = (status: number): Fault => ({
  ...{ status, body: "<html>" },
  headers: { "content-type": "text/html" },
});

/**
 * These texts must match, letter for letter, what the test puts together from its count and the
 * card's label.
 */
const SIX = "6 runs, Upload failed";
const ONE = "1 run, Upload failed";
const EVER = "more runs, Upload failed — will retry";
const SIGNED_OUT = "6 runs, Not uploaded — you are not signed in";

/**
 * For each answer, and each of the `REQUESTS` that always gets it: how often the upload is run by itself, and what its
 * card says then.
 */
const TABLE: [string, Fault, string[]][] = [
  ["no answer", { drop: true }, [EVER, EVER, EVER, EVER, EVER]],
  ["a hotel's sign-in page", page(200), [EVER, EVER, EVER, EVER, EVER]],
  ["a 400", known(400), [ONE, ONE, ONE, ONE, ONE]],
  ["a 401", unknown(401), [SIGNED_OUT, SIGNED_OUT, ONE, SIGNED_OUT, SIGNED_OUT]],
  ["a 403", unknown(403), [ONE, ONE, ONE, ONE, ONE]],
  ["the service's 404", unknown(404), [ONE, ONE, SIX, ONE, ONE]],
  ["a gateway's 404", page(404), [SIX, SIX, SIX, SIX, SIX]],
  ["a 408", page(408), [EVER, EVER, EVER, SIX, EVER]],
  ["a 409 with a reason", known(409), [ONE, ONE, ONE, ONE, ONE]],
  // To the first request it says that the clip exists already. That is then not to be found, so no other try would help.
  ["a 409 without one", unknown(409), [ONE, SIX, ONE, SIX, SIX]],
  ["a 422 that nobody knows", unknown(422), [ONE, ONE, ONE, ONE, ONE]],
  ["a 429", page(429), [EVER, EVER, EVER, EVER, EVER]],
  ["a 500", known(500), [EVER, EVER, EVER, EVER, EVER]],
  ["a 503", unknown(503), [EVER, EVER, EVER, EVER, EVER]],
  ["a 504", page(504), [EVER, EVER, EVER, SIX, EVER]],
];

test.concurrent.each(REQUESTS.map((route, column) => [route, column] as const))(
  "whatever %s is answered, the upload ends or goes on, its card says which, and trying again helps",
  async (route, column) => {
    const [service, folder] = await Promise.all([startService(), testFolder()]);
    const { trader, state, faults } = service;
    trader.cloud_sync_enabled = true;
    const { access_token } = state.sessions.open(trader, INSTALLATION);
    const signIn = { origin: state.origins.api, accountId: trader.id, accessToken: access_token };
    const rig = new SyncRig(folder.path, signIn);
    const outcomes: [string, string | undefined][] = [];
    for (const [answer, fault] of TABLE) {
      const { id } = rig.addClip(10);
      // Overrides how often the fault applies: it holds for every request to this route until
      // `heal`.
      faults.fail(route, { ...fault, times: Infinity });
      let runs = 0;
      let last = "";
      rig.cloud.on("clip", ({ state }) => {
        // A run begins when "uploading" follows some other state. Going from "verifying" back to
        // "uploading" belongs to the same run, so uploading, verifying, uploading counts once.
        if (state === "uploading" && last !== "verifying" && last !== "uploading") runs++;
        last = state;
      });
      await rig.cloud.enqueue(id);
      await rig.cloud.idle();
      // With the first run, six turns leave room for seven. A count of six therefore means that
      // the upload gave up, and seven that it would go on.
      for (let turn = 0; turn < 6; turn++) await rig.later();
      const said = cloudChip(rig.cloud.view(id))?.label;
      outcomes.push([answer, `${runs > 6 ? "more runs" : runs === 1 ? "1 run" : `${runs} runs`}, ${said}`]);

      faults.heal();
      // The listener does not look at which clip has changed. It has to go before the retry, and
      // the clip must be synced before the next row adds its own.
      rig.cloud.removeAllListeners("clip");
      await rig.cloud.retry(id);
      await rig.cloud.idle();
      // The answer stands on both sides only so that a failure names its row.
      expect([answer, rig.cloud.view(id).state]).toEqual([answer, "synced"]);
    }
    // Compared after all the rows, so that one failure shows every outcome that differs.
    expect(outcomes).toEqual(TABLE.map(([answer, , expected]) => [answer, expected[column]]));
    await Promise.all([rig.stop(), service.stop()]);
    await folder.remove();
  },
);
