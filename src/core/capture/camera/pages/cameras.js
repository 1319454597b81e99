// biome-ignore-all lint/correctness/noUnusedVariables: the script of each camera page follows this one

const closeTracks = (stream) => {
  for (const track of stream.getTracks()) track.stop();
};
const messageOf = (error) => error?.message || String(error);

const videoInputs = async () => {
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices.filter(({ kind }) => kind === "videoinput");
};

/** The names of the cameras stay hidden until a page has used one of them. */
async function openAnyCamera(inputs) {
  let lastError = new Error("No camera could be opened.");
  for (const { deviceId } of inputs) {
    const video = deviceId ? { deviceId: { exact: deviceId } } : true;
    try {
      return await navigator.mediaDevices.getUserMedia({ audio: false, video });
    } catch (error) {
      lastError = error;
    }
  }
  throw lastError;
}
