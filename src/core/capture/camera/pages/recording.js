/* global closeTracks, messageOf, openAnyCamera, settings, velmoraWebcam, videoInputs */

const VIDEO_BITS_PER_SECOND = 3_500_000;
const AUDIO_BITS_PER_SECOND = 128_000;
/** A clip's part of the recording begins with a key frame, so at most this much before the clip does. */
const KEY_FRAME_INTERVAL_MS = 1_000;
const CLOCK_TOLERANCE_MS = 2000;
const LOOK_FOR_DEVICE_MS = 2000;
const LOOK_MS = 200;
/**
 * A device that gives nothing for six seconds is lost, though it may still be connected. On a busy computer the encoder takes
 * some seconds to begin, in which it holds the camera's pictures back.
 */
const STALLED_LOOKS = 30;
const MOST_SILENCE_US = 10_000_000;

/** The error's own name says whether access was refused or the device is missing. */
const describe = (error) => (error?.name ? `${error.name}: ${messageOf(error)}` : messageOf(error));

const videoTypes = settings.prefersVp8 ? ["vp8", "vp9"] : ["vp9", "vp8"];
const supportedType = (types) => types.find((type) => MediaRecorder.isTypeSupported(type));
const typeWithSound = () =>
  supportedType([...videoTypes.map((codec) => `video/webm;codecs=${codec},opus`), "video/webm;codecs=opus"]);
const typeWithoutSound = () => {
  const type = supportedType([...videoTypes.map((codec) => `video/webm;codecs=${codec}`), "video/webm"]);
  if (!type) throw new Error("This build cannot encode WebM video.");
  return type;
};

/** Device ids can change with an update of the browser; a unique name still tells the chosen camera. */
async function findCamera({ id, label }) {
  const inputs = await videoInputs();
  if (inputs.some(({ deviceId }) => deviceId === id)) return id;
  // The names may be hidden until a camera has been opened. That lights its lamp, and a missing camera is looked for again
  // and again, so it is done only where no name is known.
  const probe = inputs.some((input) => input.label) ? undefined : await openAnyCamera(inputs);
  const named = (await videoInputs()).filter((input) => input.label === label);
  if (probe) closeTracks(probe);
  if (named.length === 1) return named[0].deviceId;
  throw new Error("Selected camera is unavailable. Choose a camera again in Capture setup.");
}

async function openCamera() {
  const chosen = settings.camera ? { deviceId: { exact: await findCamera(settings.camera) } } : {};
  const video = { ...chosen, width: { ideal: 1280 }, height: { ideal: 720 }, frameRate: { ideal: 30 } };
  const [camera] = (await navigator.mediaDevices.getUserMedia({ audio: false, video })).getVideoTracks();
  // In its place no other one is opened unasked.
  settings.camera ??= { id: camera.getSettings().deviceId, label: camera.label };
  return camera;
}

/** Asked for by itself: a refused microphone must not cost the camera. */
async function openMicrophone() {
  const audio = { echoCancellation: true, noiseSuppression: true, autoGainControl: true };
  const [track] = (await navigator.mediaDevices.getUserMedia({ audio, video: false })).getAudioTracks();
  if (!track) throw new DOMException("the microphone produced no audio track.", "NotFoundError");
  return track;
}

const nowUs = () => performance.now() * 1000;

/**
 * One of the recorder's two tracks. A running recorder takes no other one, so this outlives its device: cameras and
 * microphones come and go within a file. While one track gives nothing, a recorder holds back the other, too. So `standIn`
 * makes something for the time in which the device is off or away. `tell` hears when the device begins and ceases to give.
 */
function createTrack({ kind, open, queued, lost, stalled, standIn, tell }) {
  const track = new MediaStreamTrackGenerator({ kind });
  const writer = track.writable.getWriter();
  let writtenUs = nowUs();
  const write = (piece) => {
    writtenUs = piece.timestamp + piece.duration;
    return writer.write(piece).catch(() => piece.close());
  };
  const fill = (untilUs) => {
    for (const piece of standIn(writtenUs, untilUs)) write(piece);
  };
  let isOn = false;
  let isStoodInFor = true;
  let isFollowing = false;
  let device;
  let state = "unknown";
  let givenAt;
  /** Looks since the last piece. They are counted, as after sleep, or a pause of this page, a clock would be wrong. */
  let looks = 0;

  const miss = (problem) => {
    const isLost = state === "giving";
    if (state !== "missing") tell({ problem, isLost, since: isLost ? givenAt : Date.now() });
    state = "missing";
  };
  setInterval(() => {
    if (device && ++looks > STALLED_LOOKS) miss(stalled);
    isStoodInFor = !isOn || state !== "giving";
    if (isStoodInFor) fill(nowUs());
  }, LOOK_MS);

  const play = async () => {
    const pieces = new MediaStreamTrackProcessor({ track: device, maxBufferSize: queued }).readable;
    for await (const piece of pieces) {
      [looks, givenAt] = [0, Date.now()];
      if (state !== "giving") {
        state = "giving";
        const { width, height, deviceId } = device.getSettings();
        tell({ since: givenAt, label: device.label, width, height, deviceId });
      }
      if (isOn) {
        if (isStoodInFor) fill(piece.timestamp);
        isStoodInFor = false;
        await write(piece);
      } else piece.close();
    }
  };
  const follow = async () => {
    isFollowing = true;
    while (isOn) {
      try {
        looks = 0;
        device = await open();
        await play();
      } catch (error) {
        miss(describe(error));
        // One that is missing or in use may be had later. After a refusal the system would only ask again and again.
        if (error?.name === "NotAllowedError") return;
      }
      const hasGiven = state === "giving";
      if (device) miss(lost);
      device = undefined;
      // When a headset dies, the computer's own microphone hears on.
      if (!hasGiven) await new Promise((resolve) => setTimeout(resolve, LOOK_FOR_DEVICE_MS));
    }
    isFollowing = false;
  };
  return {
    track,
    /** A recorder takes the first thing that it is given for its beginning, so nothing may be left from before. */
    catchUp() {
      if (isStoodInFor) fill(nowUs());
    },
    turn(next) {
      isOn = next;
      if (!isFollowing) void follow();
    },
  };
}

const black = new OffscreenCanvas(1280, 720);
black.getContext("2d", { alpha: false });

const createPicture = (tell) =>
  createTrack({
    kind: "video",
    open: openCamera,
    queued: 1,
    lost: "The camera disconnected or access was revoked.",
    stalled: "It gives no pictures.",
    standIn: () => [new VideoFrame(black, { timestamp: nowUs(), duration: 0 })],
    tell(report) {
      const { width, height } = report;
      // With each new size the encoder begins anew, which holds the camera up for seconds on a busy computer.
      if (width) Object.assign(black, { width, height });
      tell(report);
    },
  });

/**
 * Leaves no gap, as players would skip that, except after sleep. It comes in pieces like a microphone's, since a recorder
 * notes one time for each.
 */
function* silence(fromUs, untilUs) {
  const form = { format: "f32", sampleRate: 48_000, numberOfChannels: 1, numberOfFrames: 480 };
  for (let timestamp = Math.max(fromUs, untilUs - MOST_SILENCE_US); timestamp < untilUs; timestamp += 10_000)
    yield new AudioData({ ...form, timestamp, data: new Float32Array(480) });
}

const createSound = (tell) =>
  createTrack({
    kind: "audio",
    open: openMicrophone,
    // On a busy computer this page may come late to it.
    queued: 1000,
    lost: "The microphone disconnected or access was revoked.",
    stalled: "It gives no sound.",
    standIn: silence,
    tell,
  });

/** Makes recorders with sound, if this build has any; `soundError` says why not. */
function recorderOf(picture, sound) {
  const video = {
    videoBitsPerSecond: VIDEO_BITS_PER_SECOND,
    videoKeyFrameIntervalDuration: KEY_FRAME_INTERVAL_MS,
  };
  const make = (tracks, more) => () => {
    sound.catchUp();
    return new MediaRecorder(new MediaStream(tracks.map(({ track }) => track)), { ...video, ...more });
  };
  const withoutSound = (soundError) => ({
    makeRecorder: make([picture], { mimeType: typeWithoutSound() }),
    soundError,
  });
  if (!settings.wantsSound) return withoutSound();
  const mimeType = typeWithSound();
  if (!mimeType) return withoutSound("This build cannot encode Opus audio into WebM.");
  const makeRecorder = make([picture, sound], { mimeType, audioBitsPerSecond: AUDIO_BITS_PER_SECOND });
  try {
    makeRecorder();
    return { makeRecorder };
  } catch (error) {
    return withoutSound(`The recorder refused the microphone: ${messageOf(error)}`);
  }
}

/** Records into one file after another, and misses nothing between them. */
function createFileRecorder(makeRecorder) {
  let recorder;
  let begunAt;
  let sent = Promise.resolve();
  return {
    /** What was recorded, by the recording's own clock. */
    recordedMs: () => performance.now() - begunAt,
    get isBegun() {
      return recorder !== undefined;
    },
    begin() {
      if (recorder?.state === "inactive") return;
      const last = recorder;
      const next = makeRecorder();
      recorder = next;
      recorder.start(settings.chunkIntervalMs);
      begunAt = performance.now();
      const startedAt = Date.now();
      // Pieces leave in their order, those of a new file only after the last one of the file before.
      let sending = sent.then(() => velmoraWebcam.ready(startedAt));
      next.ondataavailable = ({ data }) => {
        if (data.size === 0) return;
        sending = sending
          .then(() => data.arrayBuffer())
          .then((bytes) => velmoraWebcam.chunk(new Uint8Array(bytes)))
          .catch(() => {});
      };
      next.onerror = ({ error }) => velmoraWebcam.failed(error?.message || "The camera recorder failed.");
      sent = new Promise((resolve) => {
        next.onstop = () => {
          resolve(sending);
          if (next === recorder) void sending.then(() => velmoraWebcam.stopped());
        };
      });
      last?.stop();
    },
    stop() {
      if (recorder.state !== "inactive") recorder.stop();
    },
  };
}

/**
 * Notices when the system's clock runs ahead of the recording's own: it was set forward, or the computer slept, in which
 * the recording's clock stands still on some computers.
 */
function watchClock(recordedMs) {
  const lag = () => Date.now() - performance.now();
  let least = lag();
  setInterval(() => {
    least = Math.min(least, lag());
    if (lag() - least > CLOCK_TOLERANCE_MS) velmoraWebcam.fellBehind(recordedMs());
  }, 1000);
}

function record() {
  const picture = createPicture((report) => {
    velmoraWebcam.camera(report);
    if (!files.isBegun) files.begin();
  });
  const sound = createSound((report) => velmoraWebcam.microphone(report));
  const { makeRecorder, soundError } = recorderOf(picture, sound);
  const files = createFileRecorder(makeRecorder);

  velmoraWebcam.onMicrophone((isOn) => {
    if (soundError) velmoraWebcam.microphone({ problem: soundError, since: Date.now() });
    else sound.turn(isOn);
  });
  velmoraWebcam.onStop(() => {
    try {
      files.stop();
    } catch {
      velmoraWebcam.stopped();
    }
  });
  velmoraWebcam.onNewFile(() => files.begin());
  picture.turn(true);
  watchClock(files.recordedMs);
}

try {
  record();
} catch (error) {
  velmoraWebcam.failed(messageOf(error));
}
