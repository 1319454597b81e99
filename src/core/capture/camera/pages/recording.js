/* global closeTracks, messageOf, openAnyCamera, settings, velmoraWebcam, videoInputs */

const VIDEO_BITS_PER_SECOND = 3_500_000;
const AUDIO_BITS_PER_SECOND = 128_000;
/** A clip's part of the recording begins with a key frame, so at most this much before the clip does. */
const KEY_FRAME_INTERVAL_MS = 1_000;
const CLOCK_TOLERANCE_MS = 2000;
const LOOK_FOR_MICROPHONE_MS = 2000;
const LOOK_FOR_PICTURES_MS = 200;
/** A camera that gives no picture for five seconds is lost, though it may still be connected. */
const STALLED_LOOKS = 25;
const BLACK_PICTURE_INTERVAL_MS = 200;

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
  const deviceId = settings.camera ? { deviceId: { exact: await findCamera(settings.camera) } } : {};
  const video = { ...deviceId, width: { ideal: 1280 }, height: { ideal: 720 }, frameRate: { ideal: 30 } };
  return navigator.mediaDevices.getUserMedia({ audio: false, video });
}

/** Asked for by itself: a refused microphone must not cost the camera. */
async function openMicrophone() {
  const audio = { echoCancellation: true, noiseSuppression: true, autoGainControl: true };
  const [track] = (await navigator.mediaDevices.getUserMedia({ audio, video: false })).getAudioTracks();
  if (!track) throw new DOMException("the microphone produced no audio track.", "NotFoundError");
  return track;
}

/** Makes recorders of a picture together with these tracks. */
const recorderOf = (tracks, mimeType, more) => {
  const video = {
    videoBitsPerSecond: VIDEO_BITS_PER_SECOND,
    videoKeyFrameIntervalDuration: KEY_FRAME_INTERVAL_MS,
  };
  return (picture) =>
    new MediaRecorder(new MediaStream([picture, ...tracks]), { ...video, mimeType, ...more });
};

const withoutSound = (audioError = "") => ({ makeRecorder: recorderOf([], typeWithoutSound()), audioError });

/** How to record the camera, with sound when that can be had; `audioError` says why not. */
async function withSound(camera) {
  let microphone;
  try {
    microphone = await openMicrophone();
  } catch (error) {
    // One that is missing or in use may be had later. After a refusal the system would only ask again and again.
    return { ...withoutSound(describe(error)), mayComeBack: error?.name !== "NotAllowedError" };
  }
  let audioError = "This build cannot encode Opus audio into WebM.";
  const type = typeWithSound();
  if (type) {
    const makeRecorder = recorderOf([microphone], type, { audioBitsPerSecond: AUDIO_BITS_PER_SECOND });
    try {
      makeRecorder(camera);
      return { makeRecorder, microphone, audioError: "" };
    } catch (error) {
      audioError = `The recorder refused the microphone: ${messageOf(error)}`;
    }
  }
  microphone.stop();
  return withoutSound(audioError);
}

/** A picture in the place of a camera that gives none: without any, a recorder holds the microphone's sound back, too. */
function blackPicture(width = 1280, height = 720) {
  const track = new MediaStreamTrackGenerator({ kind: "video" });
  const writer = track.writable.getWriter();
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext("2d").fillRect(0, 0, width, height);
  const timer = setInterval(() => {
    if (track.readyState === "ended") return clearInterval(timer);
    const frame = new VideoFrame(canvas, { timestamp: performance.now() * 1000, alpha: "discard" });
    writer.write(frame).catch(() => frame.close());
  }, BLACK_PICTURE_INTERVAL_MS);
  return track;
}

/** Answers with the camera's next picture. As long as somebody asks, the browser keeps the camera on. */
function picturesOf(camera) {
  const pictures = new MediaStreamTrackProcessor({ track: camera }).readable.getReader();
  return async () => (await pictures.read()).value?.close();
}

/** Whether the picture comes in time. Looks are counted, as in sleep a timer would run out. */
async function comesSoon(picture) {
  let isHere = false;
  void picture.then(() => {
    isHere = true;
  });
  for (let looks = 0; !isHere && looks < STALLED_LOOKS; looks++)
    await new Promise((resolve) => setTimeout(resolve, LOOK_FOR_PICTURES_MS));
  return isHere;
}

/** Records into one file after another, and misses nothing between them. */
function createFileRecorder() {
  let recorder;
  let begunAt;
  let sent = Promise.resolve();
  return {
    /** What was recorded, by the recording's own clock. */
    recordedMs: () => performance.now() - begunAt,
    begin(next, report) {
      if (recorder?.state === "inactive") return;
      const last = recorder;
      recorder = next;
      recorder.start(settings.chunkIntervalMs);
      begunAt = performance.now();
      const startedAt = Date.now();
      // Pieces leave in their order, those of a new file only after the last one of the file before.
      let sending = sent.then(() => velmoraWebcam.ready({ ...report, startedAt }));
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
          if (next !== recorder) return;
          closeTracks(next.stream);
          void sending.then(() => velmoraWebcam.stopped());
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

async function record() {
  let stream;
  let describeFailure = describe;
  try {
    stream = await openCamera();
    const [camera] = stream.getVideoTracks();
    // The messages of `withSound` say enough without the names of their errors.
    describeFailure = messageOf;
    let sound = settings.wantsSound ? await withSound(camera) : withoutSound();
    describeFailure = describe;
    let { isHeard } = settings;

    const { width, height, deviceId } = camera.getSettings();
    const nextPicture = picturesOf(camera);
    let coming = nextPicture();
    let picture = (await comesSoon(coming)) ? camera : blackPicture(width, height);

    const files = createFileRecorder();
    /** Each file shows the trader throughout or never, and has a sound track only if the microphone is on. */
    const beginFile = () => {
      const { makeRecorder, microphone, audioError } = isHeard ? sound : withoutSound();
      const { label } = camera;
      const filmed = picture === camera;
      const audio = microphone !== undefined;
      files.begin(makeRecorder(picture), { width, height, label, deviceId, filmed, audio, audioError });
    };
    const followPictures = async () => {
      for (;;) {
        if (picture === camera) {
          coming = nextPicture();
          if (await comesSoon(coming)) continue;
          picture = blackPicture(width, height);
          beginFile();
        }
        await coming;
        const black = picture;
        picture = camera;
        beginFile();
        black.stop();
      }
    };
    /** A running recorder takes no other track, so only the next file has the new sound. */
    const takeSound = (next) => {
      sound = next;
      const { microphone } = sound;
      if (!microphone) return;
      microphone.enabled = isHeard;
      microphone.onended = () => {
        velmoraWebcam.audioFailed("The microphone disconnected or access was revoked.");
        takeSound({ ...withoutSound(), mayComeBack: true });
        beginFile();
      };
    };
    const lookForMicrophone = async () => {
      const next = sound.mayComeBack && isHeard ? await withSound(camera) : sound;
      if (next !== sound && next.microphone) {
        takeSound(next);
        beginFile();
      }
      setTimeout(lookForMicrophone, LOOK_FOR_MICROPHONE_MS);
    };

    camera.onended = () => velmoraWebcam.failed("The camera disconnected or access was revoked.");
    velmoraWebcam.onMicrophone((isOn) => {
      if (sound.microphone) sound.microphone.enabled = isOn;
      if (isOn === isHeard) return;
      isHeard = isOn;
      if (sound.microphone) beginFile();
    });
    velmoraWebcam.onStop(() => {
      try {
        files.stop();
      } catch {
        velmoraWebcam.stopped();
      }
    });
    velmoraWebcam.onNewFile(beginFile);
    takeSound(sound);
    // It may have been switched off since, which the core tells as soon as the file begins.
    if (sound.microphone) sound.microphone.enabled = false;
    beginFile();
    watchClock(files.recordedMs);
    void lookForMicrophone();
    void followPictures();
  } catch (error) {
    if (stream) closeTracks(stream);
    velmoraWebcam.failed(describeFailure(error));
  }
}

void record();
