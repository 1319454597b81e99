/** Runs in a hidden page, and draws texts as the editor's stage shows them. */

function textElement(text, style) {
  const element = document.createElement("div");
  element.style.cssText = style;
  // Its picture is made from XML, which knows neither control characters nor halves of a letter.
  element.textContent = text.replace(/[^\P{Cc}\n\t]|\p{Cs}/gu, "");
  return element;
}

/** The box that holds each of the texts and a margin, as far as it lies in the frame. All its numbers are even. */
globalThis.boxAround = (texts, style, frame, margin) => {
  document.body.replaceChildren(...texts.map((text) => textElement(text, style)));
  const boxes = [...document.body.children].map((element) => element.getBoundingClientRect());
  const within = (edge, last) => 2 * Math.round(Math.min(last, Math.max(0, edge)) / 2);
  const x = within(Math.min(...boxes.map(({ left }) => left)) - margin, frame.width - 2);
  const y = within(Math.min(...boxes.map(({ top }) => top)) - margin, frame.height - 2);
  const right = within(Math.max(...boxes.map((box) => box.right)) + margin, frame.width);
  const bottom = within(Math.max(...boxes.map((box) => box.bottom)) + margin, frame.height);
  return { x, y, width: Math.max(2, right - x), height: Math.max(2, bottom - y) };
};

/** Draws each text on a PNG of this part of the frame, in Base64. All come from one sheet, as loading it costs most. */
globalThis.picturesOf = async (texts, style, frame, { x, y, width, height }) => {
  const part = `width="${width}" height="${height}" viewBox="${x} ${y} ${width} ${height}"`;
  const rows = texts.map((text, row) => {
    const element = new XMLSerializer().serializeToString(textElement(text, style));
    const content = `<foreignObject width="${frame.width}" height="${frame.height}">${element}</foreignObject>`;
    return `<svg y="${row * height}" ${part}>${content}</svg>`;
  });
  const sheet = new Image();
  const size = `width="${width}" height="${texts.length * height}"`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${rows.join("")}</svg>`;
  sheet.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
  await sheet.decode();
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const context = canvas.getContext("2d");
  return texts.map((_, row) => {
    context.clearRect(0, 0, width, height);
    context.drawImage(sheet, 0, -row * height);
    return canvas.toDataURL().split(",")[1];
  });
};
