#!/usr/bin/env python3
"""Trains the small language model further, on our own texts.

    train.py FROM OUT [ROUNDS]

FROM and OUT are model folders; they may be the same. Needs python3-torch, python3-onnx and
python3-numpy; one round takes about half an hour of processor time with a fast BLAS.

Its author trained it on whole sentences. People type a word or two at a time, so most
examples here end behind a word, and that word counts most.
"""

import json
import pathlib
import random
import re
import sys

import numpy as np
import torch
import torch.nn.functional as F
from onnx import load, numpy_helper

import graph

sys.path.append(str(pathlib.Path(__file__).parents[2] / "make"))
import own_texts

FULL_SYLLABLES = 405  # of the units; the others are beginnings of syllables
GRAMS = 65521  # rows of the hashed tables
LAYERS = 4
FIXED = {"g2", "g3", "g4", "g5", "syl", "chr"}  # large tables, left as they are
FARTHEST = 12  # places between which the encoder tells distances
LONGEST = 20
BATCH = 96
RATE = 2.5e-4
WHOLE = 0.35  # share of examples that are whole sentences
BEGINNING = 0.3  # how much the words before the last one count


class Net(torch.nn.Module):
    """The network of vexa.feather.onnx, under the names that its weights have there."""

    def __init__(self, folder):
        super().__init__()
        self.file = {t.name: numpy_helper.to_array(t)
                     for t in load(f"{folder}/vexa.feather.onnx").graph.initializer}
        self.matrices = [name[:-2] for name in self.file if name.endswith("_z")]
        weights = {}
        for name in self.matrices:
            weights[name] = self.file[name].astype(np.float32) * self.file[name + "_s"]
            weights[name + "_b"] = self.file[name + "_b"]
        for name in ("syl", "chr"):
            weights[name] = self.file[name].astype(np.float32) * self.file[name + "_s"]
        for name in ("g2", "g3", "g4", "g5"):  # two values a byte
            halves = np.concatenate([self.file[name] % 16, self.file[name] // 16], -1)
            weights[name] = (halves.astype(np.float32) - 7.5) * self.file[name + "_s"].astype(np.float32)
        for layer in range(LAYERS):
            for name in ("n1{}w", "n1{}b", "n2{}w", "n2{}b", "rel{}"):
                weights[name.format(layer)] = self.file[name.format(layer)]
        for name in ("nw", "nb", "perm_bias"):
            weights[name] = self.file[name]
        for name, values in weights.items():
            parameter = torch.nn.Parameter(torch.from_numpy(values.astype(np.float32)),
                                           requires_grad=name not in FIXED)
            self.register_parameter(name, parameter)
        self.first = torch.from_numpy(self.file["off"].copy())
        self.allowed = torch.from_numpy(self.file["perm_chr"].astype(np.int64))

    def linear(self, x, name):
        return x @ getattr(self, name) + getattr(self, name + "_b")

    def norm(self, x, name):
        return F.layer_norm(x, x.shape[-1:], getattr(self, name + "w"), getattr(self, name + "b"))

    def encode(self, units, real):
        """States of the syllables, [sentence, place]; `real` is false behind a sentence's end."""
        length = units.shape[1]
        full = F.pad(units * (units < FULL_SYLLABLES), (2, 2))
        a, b, c, d, e = (full[:, i:i + length] for i in range(5))
        pairs = torch.stack([b * 433 + c, c * 433 + d], -1) % GRAMS
        triples = torch.stack([a * 60289 + b * 433 + c, b * 60289 + c * 433 + d,
                               c * 60289 + d * 433 + e], -1) % GRAMS
        grams = torch.cat([self.g2[pairs].flatten(2), self.g3[triples].flatten(2)], -1)
        x = self.syl[units] + self.linear(grams, "gin")
        at = torch.arange(length)
        distance = (at[None] - at[:, None]).clamp(-FARTHEST, FARTHEST) + FARTHEST
        hidden = (~real)[:, None, None] * -1e9
        for layer in range(LAYERS):
            heads = self.linear(self.norm(x, f"n1{layer}"), f"qkv{layer}")
            q, k, v = heads.view(*x.shape[:2], 3, 4, 64).permute(2, 0, 3, 1, 4)
            near = getattr(self, f"rel{layer}")[:, distance]
            seen = (q @ k.transpose(-1, -2) / 8 + near + hidden).softmax(-1) @ v
            x = x + self.linear(seen.transpose(1, 2).flatten(2), f"o{layer}")
            inner = self.linear(self.norm(x, f"n2{layer}"), f"a{layer}").relu()
            x = x + self.linear(inner, f"b{layer}")
        return self.norm(x, "n")

    def ln_p(self, state, unit, before, wanted):
        """ln P of the wanted character rows among those that a unit allows; nan if it doesn't."""
        one, two, three = before
        x = torch.cat([state, self.chr[one], self.chr[two], self.chr[three]], -1)
        x = self.linear(self.linear(x, "d1").relu(), "d2")
        grams = torch.cat([self.g4[(one * 1009 + unit) % GRAMS],
                           self.g5[(two * 60289 + one * 1009 + unit) % GRAMS]], -1)
        x = x + self.linear(grams, "d3")
        begin, count = self.first[unit], self.first[unit + 1] - self.first[unit]
        place = torch.arange(int(count.max()))
        inside = place[None] < count[:, None]
        at = torch.minimum(begin[:, None] + place, (begin + count - 1)[:, None])
        rows = self.allowed[at]
        logits = (x @ self.chr.t()).gather(1, rows) + self.perm_bias[at]
        shares = logits.masked_fill(~inside, -1e4).log_softmax(-1)
        hit = (rows == wanted[:, None]) & inside
        return torch.where(hit.any(-1), (shares * hit).sum(-1), torch.tensor(float("nan")))

    def save(self, folder):
        for name in self.matrices:
            values = getattr(self, name).detach().numpy()
            scale = np.maximum(np.abs(values).max(0) / 127, 1e-8).astype(np.float32)
            self.file[name] = np.round(values / scale).astype(np.int8)
            self.file[name + "_s"] = scale
        for name, parameter in self.named_parameters():
            if parameter.requires_grad and name not in self.matrices:
                self.file[name] = parameter.detach().numpy()
        model = load(f"{folder}/vexa.feather.onnx")
        for tensor in model.graph.initializer:
            tensor.CopyFrom(numpy_helper.from_array(self.file[tensor.name], tensor.name))
        graph.save(model, pathlib.Path(folder))


class Sentences:
    """Clauses of our own texts as units, character rows and the ends of words."""

    def __init__(self, folder):
        folder = pathlib.Path(folder)
        units = json.loads((folder / "unified_vocab.json").read_text("utf-8"))["units"]
        tokens = json.loads((folder / "tokenizer.json").read_text("utf-8"))["model"]["vocab"]
        self.units = units
        self.unit_of = {unit: i for i, unit in enumerate(units)}
        self.row_of = {t: i - graph.FIRST for i, (t, _) in enumerate(tokens) if i > graph.FIRST}
        self.words = {}
        for line in (graph.WORDS / "pinyin.tsv").read_text("utf-8").splitlines():
            text, reading, uses = line.split("\t")[:3]
            if float(uses) >= self.words.get(text, ("", -1))[1]:
                self.words[text] = (reading.split(":"), float(uses))
        self.all = []
        for kind, text in own_texts.texts():
            if kind not in ("pattern", "phrase"):
                found = map(self.read, re.findall("[一-龥]+", text))
                self.all += [sentence for sentence in found if sentence]

    def read(self, text):
        """(units, rows, [(begin, end) of each word]) in the likeliest cut into words."""
        if len(text) > LONGEST or any(c not in self.row_of for c in text):
            return None
        best = [(0.0, 0)] + [None] * len(text)
        for end in range(1, len(text) + 1):
            for begin in range(max(0, end - 8), end):
                word = self.words.get(text[begin:end])
                if not word or not best[begin]:
                    continue
                score = best[begin][0] + np.log((word[1] + 1) / 1e9)
                if not best[end] or score > best[end][0]:
                    best[end] = (score, begin)
        if not best[-1]:
            return None
        cut, end = [], len(text)
        while end:
            cut.insert(0, (best[end][1], end))
            end = best[end][1]
        units = [self.unit_of.get("f:" + syllable, 0)
                 for begin, end in cut for syllable in self.words[text[begin:end]][0]]
        if len(units) != len(text) or 0 in units:
            return None
        return units, [self.row_of[c] for c in text], cut

    def begun(self, unit):
        """A syllable of which only the first letters are typed."""
        syllable = self.units[unit][2:]
        known = [self.unit_of[f"p:{syllable[:n]}"] for n in range(1, len(syllable))
                 if f"p:{syllable[:n]}" in self.unit_of]
        return random.choice(known) if known else unit

    def example(self):
        units, rows, cut = random.choice(self.all)
        begin, end = 0, len(rows)
        if random.random() > WHOLE:
            begin, end = random.choice(cut)
        units = units[:end]
        chance = random.random()
        if chance < 0.08:
            units[-1] = self.begun(units[-1])
        elif chance < 0.12:
            units = [self.begun(u) if random.random() < 0.7 else u for u in units]
        return units, rows[:end], begin


def loss(net, batch):
    longest = max(len(units) for units, _, _ in batch)
    units = torch.zeros(len(batch), longest, dtype=torch.long)
    real = torch.zeros(units.shape, dtype=torch.bool)
    places, weights = [], []
    for i, (sentence, rows, begin) in enumerate(batch):
        units[i, :len(sentence)] = torch.tensor(sentence)
        real[i, :len(sentence)] = True
        before = [0, 0, 0] + rows
        for at, row in enumerate(rows):
            places.append((i, at, before[at + 2], before[at + 1], before[at], row))
            weights.append(1.0 if at >= begin else BEGINNING)
    i, at, one, two, three, wanted = torch.tensor(places).T
    ln_p = net.ln_p(net.encode(units, real)[i, at], units[i, at], (one, two, three), wanted)
    known = ~ln_p.isnan()
    weights = torch.tensor(weights)[known]
    return -(ln_p[known] * weights).sum() / weights.sum()


def main(source, out, rounds="3"):
    torch.set_num_threads(1)
    net = Net(source)
    sentences = Sentences(source)
    steps = int(len(sentences.all) * float(rounds) / BATCH)
    optimizer = torch.optim.Adam([p for p in net.parameters() if p.requires_grad], RATE,
                                 betas=(0.9, 0.99))
    batches = []
    for step in range(steps):
        if not batches:  # sentences of like length together
            examples = sorted((sentences.example() for _ in range(8 * BATCH)),
                              key=lambda example: len(example[0]))
            batches = [examples[i:i + BATCH] for i in range(0, len(examples), BATCH)]
            random.shuffle(batches)
        for group in optimizer.param_groups:
            group["lr"] = RATE * min(1, (step + 1) / 30) * max(0.03, 1 - step / steps)
        value = loss(net, batches.pop())
        optimizer.zero_grad()
        value.backward()
        optimizer.step()
        if step % 100 == 0:
            print(f"{step} of {steps}: {value.item():.3f}", flush=True)
    net.save(out)


if __name__ == "__main__":
    if len(sys.argv) < 3:
        sys.exit(__doc__)
    main(*sys.argv[1:])
