/* global cameraPicker, closeTracks, messageOf, openAnyCamera, videoInputs */

async function listCameras() {
  let probe;
  try {
    let inputs = await videoInputs();
    if (inputs.some(({ label }) => !label)) {
      probe = await openAnyCamera(inputs);
      inputs = await videoInputs();
    }
    const devices = inputs
      .filter(({ deviceId }) => deviceId)
      .map(({ deviceId, label }) => ({ id: deviceId, label: label || "Camera" }));
    cameraPicker.send({ devices });
  } catch (error) {
    cameraPicker.send({ error: messageOf(error) });
  } finally {
    if (probe) closeTracks(probe);
  }
}

void listCameras();
