"""train.py SAMPLES... OUTPUT: trains the network of src/helper/reader/text/network.ts and writes its weights."""

import base64
import json
import random
import sys

import numpy as np
import torch
from torch import nn

# The classes are the alphabet of network.ts, filled up to a multiple of eight.
HEIGHT, CLASSES, BATCH, STEPS = 20, 88, 32, 40_000
# Outputs, height and width of the kernel, spread of its columns, and how many rows and columns join after it.
LAYERS = [(16, 3, 3, 1, 2, 2), (32, 3, 3, 1, 2, 1), (48, 3, 3, 1, 1, 1), (96, 5, 1, 1, 1, 1)]
LAYERS += [(96, 1, 3, spread, 1, 1) for spread in (1, 2, 4, 8)]


class Network(nn.Module):
    def __init__(self):
        super().__init__()
        self.layers = nn.ModuleList()
        inputs = 1
        for outputs, rows, columns, spread, *joined in LAYERS:
            padding = (1 if rows == 3 else 0, columns // 2 * spread)
            convolution = nn.Conv2d(inputs, outputs, (rows, columns), 1, padding, (1, spread), bias=False)
            pool = nn.MaxPool2d(joined) if joined != [1, 1] else nn.Identity()
            self.layers.append(nn.Sequential(convolution, pool, nn.BatchNorm2d(outputs), nn.ReLU(True)))
            inputs = outputs
        self.last = nn.Conv2d(inputs, CLASSES, 1)

    def forward(self, x):
        for layer in self.layers:
            x = layer(x) + x if x.shape[2] == 1 else layer(x)
        return self.last(x)[:, :, 0].permute(2, 0, 1).log_softmax(2)

    def describe(self):
        layers = []
        for (convolution, _, norm, _), (*_, rows, columns) in zip(self.layers, LAYERS):
            scales = norm.weight / (norm.running_var + norm.eps).sqrt()
            layers.append(describe(convolution, scales, norm.bias - norm.running_mean * scales, [rows, columns]))
        return layers + [describe(self.last, 1, self.last.bias, [1, 1])]


def describe(convolution, scales, shifts, joins):
    """A byte for each weight, ordered by row, column, input and output."""
    weights = convolution.weight.permute(2, 3, 1, 0)
    steps = weights.abs().amax((0, 1, 2)) / 127
    return {
        "kernel": convolution.kernel_size,
        "spread": convolution.dilation[1],
        "joins": joins,
        "weights": base64.b64encode((weights / steps).round().char().numpy().tobytes()).decode(),
        "scales": [float(f"{value:.5g}") for value in (scales * steps).tolist()],
        "shifts": [float(f"{value:.5g}") for value in shifts.tolist()],
    }


def read(path):
    data, at = np.fromfile(path, np.uint8), 0
    while at < len(data):
        width, length = int(data[at]) + 256 * int(data[at + 1]), int(data[at + 2])
        start = at + 3 + length
        at = start + width * HEIGHT
        yield data[start:at].reshape(HEIGHT, width), data[start - length : start]


def batches(samples):
    """Batches of lines that are about equally wide."""
    while True:
        random.shuffle(samples)
        samples.sort(key=lambda sample: sample[0].shape[1] // 4)
        for start in random.sample(range(0, len(samples), BATCH), len(samples) // BATCH):
            yield samples[start : start + BATCH]


def varied(pictures):
    """The pictures with bolder or thinner, and with paler letters."""
    each = lambda low, high: torch.empty(len(pictures), 1, 1, 1).uniform_(low, high)
    return pictures ** each(-0.4, 0.4).exp() * each(0.8, 1.05)


def main(*files):
    samples = [sample for path in files[:-1] for sample in read(path)]
    network = Network().to(memory_format=torch.channels_last)
    optimizer = torch.optim.AdamW(network.parameters(), weight_decay=0.03)
    schedule = torch.optim.lr_scheduler.OneCycleLR(optimizer, 4e-3, total_steps=STEPS, pct_start=0.05)
    for step, batch in zip(range(STEPS), batches(samples)):
        pictures = np.zeros((len(batch), 1, HEIGHT, max(line.shape[1] for line, _ in batch)), np.float32)
        for picture, (line, _) in zip(pictures, batch):
            picture[0, :, : line.shape[1]] = line / 255
        frames = network(varied(torch.from_numpy(pictures)))
        texts = torch.from_numpy(np.concatenate([text for _, text in batch])).long()
        lengths = [len(text) for _, text in batch]
        loss = nn.functional.ctc_loss(frames, texts, [len(frames)] * len(batch), lengths, zero_infinity=True)
        optimizer.zero_grad()
        loss.backward()
        nn.utils.clip_grad_norm_(network.parameters(), 2)
        optimizer.step()
        schedule.step()
        if step % 1000 == 0:
            print(f"step {step} of {STEPS}: loss {loss.item():.3f}", flush=True)
    with open(files[-1], "w") as output:
        json.dump(network.describe(), output)


if __name__ == "__main__":
    main(*sys.argv[1:])
