#!/usr/bin/env python3
"""Lets the small language model read the text before the caret as a part of the sentence.

    graph.py MODEL COUNTED OUT

MODEL is the graph as its author made it (the first vexa.feather.onnx of this repository),
COUNTED a folder with words.tsv.gz and pairs.tsv.gz, OUT the model's folder, which gets
vexa.feather.onnx, vexa.feather.data and next_rows.json. Needs python3-onnx and python3-numpy.

- The author's graph takes earlier characters as a mere hint, and its decoder begins each
  choice as if nothing stood before it. Here the clause before the caret becomes syllables
  like those that are typed, and the decoder begins with its last three characters.
- Next words: which single characters follow the last one, from a table of counted words.
- The weights stand in a file of their own: the runtime maps it instead of reading it.
"""

import collections
import gzip
import json
import math
import pathlib
import sys

import numpy as np
import onnx
from onnx import TensorProto, helper, numpy_helper

KEPT = 12  # characters of the clause before the caret
FIRST = 5  # token ids up to here are special; character rows count from it
EOS = 2
FOLLOWERS = 24  # next words for each last character
LEAST_SHARE = 0.002
NEVER = -10000.0
WORDS = pathlib.Path(__file__).parents[2] / "words"


def usual_readings():
    """The commonest reading of each character."""
    best = {}
    for line in (WORDS / "pinyin.tsv").read_text(encoding="utf-8").splitlines():
        text, reading, uses = line.split("\t")[:3]
        if len(text) == 1 and float(uses) > best.get(text, ("", -1))[1]:
            best[text] = (reading, float(uses))
    return {text: reading for text, (reading, _) in best.items()}


def followers(counted):
    """For each last character the single characters that come next as words, with shares."""
    def read(name):
        with gzip.open(f"{counted}/{name}.tsv.gz", "rt", encoding="utf-8") as lines:
            for line in lines:
                words, uses = line.rstrip("\n").split("\t")
                yield words.split(" "), float(uses)
    ends = collections.Counter()
    singles = set()
    found = collections.defaultdict(collections.Counter)
    words = {word: uses for (word,), uses in read("words")}
    for word, uses in words.items():
        ends[word[-1]] += uses
        if len(word) == 1:
            singles.add(word)
    for word, uses in words.items():  # 喝水 is also 喝 and 水
        if len(word) == 2 and set(word) <= singles:
            found[word[0]][word[1]] += uses
            ends[word[0]] += uses
    for (first, second), uses in read("pairs"):
        if len(second) == 1:
            found[first[-1]][second] += uses
    shares = {}
    for last, after_it in found.items():
        total = max(ends[last], sum(after_it.values()))
        shares[last] = [(after, uses / total) for after, uses in after_it.most_common(FOLLOWERS)
                        if uses / total >= LEAST_SHARE]
    return shares


class Graph:
    def __init__(self, path):
        self.model = onnx.load(path)
        graph = self.model.graph
        conditions = [node for node in graph.node if node.op_type == "If"]
        self.steps = self.branch(conditions[0], "then_branch")
        passes = self.branch(conditions[0], "else_branch")
        inner = next(node for node in passes.node if node.op_type == "If")
        self.choices = self.branch(inner, "then_branch")
        self.sentences = self.branch(conditions[1], "then_branch")

    @staticmethod
    def branch(node, name):
        return next(a.g for a in node.attribute if a.name == name)

    def constant(self, name, values):
        self.model.graph.initializer.append(numpy_helper.from_array(values, name))


def maker(graph, output):
    return next(node for node in graph.node if output in node.output)


def insert_before(graph, output, nodes):
    at = list(graph.node).index(maker(graph, output))
    old = list(graph.node)
    del graph.node[:]
    graph.node.extend(old[:at] + nodes + old[at:])


class Nodes(list):
    """Nodes whose outputs begin with a prefix; inputs with "." are such outputs."""

    def __init__(self, prefix):
        super().__init__()
        self.prefix = prefix

    def add(self, kind, inputs, output, **more):
        inputs = [self.prefix + name[1:] if name.startswith(".") else name for name in inputs]
        self.append(helper.make_node(kind, inputs, [self.prefix + output], **more))

    def add_clause(self, ids, end):
        """.unit and .row of each place, 0 outside of the clause before `end`; its .last3 rows."""
        self.add("Shape", [ids], "count")
        self.add("Squeeze", [".count", "i0"], "count0")
        self.add("Range", ["s0", ".count0", "s1"], "at")
        self.add("Less", [".at", end], "before")
        self.add("Greater", [ids, "base"], "character")
        self.add("Not", [".character"], "other")
        self.add("And", [".other", ".before"], "break")
        self.add("Cast", [".break"], "break1", to=TensorProto.INT64)
        self.add("Mul", [".break1", ".at"], "break_at")
        self.add("ReduceMax", [".break_at"], "last_break", keepdims=0)
        self.add("Sub", [end, "kept"], "from0")
        self.add("Sub", [".from0", "i1"], "from1")
        self.add("Max", [".from1", ".last_break"], "from")
        self.add("Greater", [".at", ".from"], "near")
        self.add("And", [".near", ".before"], "inside")
        self.add("Cast", [".inside"], "inside1", to=TensorProto.INT64)
        self.add("Sub", [ids, "base"], "row0")
        self.add("Max", [".row0", "s0"], "row1")
        self.add("Mul", [".row1", ".inside1"], "row")
        self.add("Gather", ["usual_unit", ".row"], "unit0")
        self.add("Cast", [".unit0"], "unit", to=TensorProto.INT64)
        self.add("Slice", [".row", "i0", end, "i0"], "rows")
        self.add("Concat", ["z3", ".rows"], "padded", axis=0)
        self.add("Slice", [".padded", "im3", "big", "i0"], "last3")

    def add_first_end(self, ids):
        self.add("Equal", [ids, "i2"], "eos")
        self.add("Cast", [".eos"], "eos1", to=TensorProto.INT64)
        self.add("ArgMax", [".eos1"], "end", axis=0, keepdims=1)


def read_clause_in_choices(graph):
    nodes = Nodes("before_")
    nodes.add("Shape", ["ch_2"], "length")
    nodes.add("Sub", [".length", "i1"], "end")
    nodes.add_clause("ch_2", "before_end")
    nodes.add("Concat", ["ch_9", "ch_7"], "slots", axis=0)
    insert_before(graph, "ch_10", nodes)
    maker(graph, "ch_10").input[0] = "before_unit"
    maker(graph, "ch_224").input[0] = "before_slots"  # only what was typed is chosen
    maker(graph, "ch_19").input[1] = "ch_17"
    insert_before(graph, "ch_252",
                  [helper.make_node("Unsqueeze", ["before_last3", "i1"], ["before_column"])])
    maker(graph, "ch_252").input[0] = "before_column"


def refuse_longer_choices(graph):
    """What is longer than the typed syllables fits as little as what is shorter."""
    nodes = Nodes("longer_")
    nodes.add("Sub", ["ch_235", "ch_230"], "length")
    nodes.add("Sub", [".length", "ch_228"], "rest0")
    nodes.add("Max", [".rest0", "s0"], "rest1")
    nodes.add("Cast", [".rest1"], "rest", to=TensorProto.FLOAT)
    nodes.add("Mul", [".rest", "m20"], "cost0")
    last = maker(graph, "ch_out0")
    nodes.add("Reshape", [".cost0", "im1"], "cost1")
    nodes.add("Shape", [last.input[0]], "shape")
    nodes.add("Reshape", [".cost1", ".shape"], "cost")
    nodes.add("Add", [last.input[0], ".cost"], "sum")
    insert_before(graph, "ch_out0", nodes)
    maker(graph, "ch_out0").input[0] = "longer_sum"


def read_clause_in_sentences(graph):
    nodes = Nodes("begun_")
    nodes.add_first_end("sl_1")
    nodes.add_clause("sl_1", "begun_end")
    nodes.add("Add", ["sl_5", ".unit"], "units")
    insert_before(graph, "sl_6", nodes)
    maker(graph, "sl_6").input[0] = "begun_units"
    maker(graph, "sl_20").input[0] = "begun_units"
    maker(graph, "sl_8").input[1] = "sl_6"


def begin_steps_with_clause(graph):
    nodes = Nodes("past_")
    nodes.add("Slice", ["cross_k", "i0", "i1", "i1"], "one")
    nodes.add("Reshape", [".one", "im1"], "floats")
    nodes.add("Cast", [".floats"], "ids", to=TensorProto.INT64)
    nodes.add_first_end("past_ids")
    nodes.add_clause("past_ids", "past_end")
    nodes.add("Add", [".last3", "base"], "tokens")
    nodes.add("Cast", [".tokens"], "tokens1", to=TensorProto.FLOAT)
    nodes.add("Reshape", [".tokens1", "sh5"], "tokens5")
    nodes.add("Concat", ["i1", "st_1", "i1", "i3", "i1"], "shape", axis=0)
    nodes.add("Expand", [".tokens5", ".shape"], "begun")
    nodes.add("Slice", ["st_11", "i2", "big", "i3"], "made")
    insert_before(graph, "st_14", nodes)
    maker(graph, "st_14").input[0] = "past_begun"
    maker(graph, "st_14").input[1] = "past_made"


def offer_next_words(whole, rows_of, counted, out):
    """Steps without slots choose among rows: the end, then single characters."""
    after = followers(counted)
    known = [c for c in rows_of if any(c == f for each in after.values() for f, _ in each)]
    place = {character: i + 1 for i, character in enumerate(known)}
    ids = np.full((max(rows_of.values()) + 1, FOLLOWERS + 1), len(known) + 1, np.int16)
    costs = np.zeros(ids.shape, np.uint8)  # in sixteenths of -ln P

    def cost(share):
        return min(255, round(-16 * math.log(max(share, 1e-6))))
    ids[:, 0] = 0
    for last, row in rows_of.items():
        found = [(place[f], share) for f, share in after.get(last, []) if f in place]
        costs[row, 0] = cost(1 - min(sum(share for _, share in found), 0.98))
        for i, (follower, share) in enumerate(found, 1):
            ids[row, i], costs[row, i] = follower, cost(share)
    whole.constant("next_ids", ids)
    whole.constant("next_costs", costs)
    whole.constant("next_unit", np.array([-1 / 16], np.float32))
    none = np.full((1, len(known) + 2), NEVER, np.float32)
    whole.constant("next_none", none)
    ended = none[:, :-1].copy()
    ended[0, 0] = 0
    whole.constant("next_ended", ended)

    nodes = Nodes("next_")
    nodes.add("Slice", ["past_last3", "i2", "i3"], "last")
    nodes.add("Gather", ["next_ids", ".last"], "places0")
    nodes.add("Cast", [".places0"], "places", to=TensorProto.INT64)
    nodes.add("Gather", ["next_costs", ".last"], "costs0")
    nodes.add("Cast", [".costs0"], "costs1", to=TensorProto.FLOAT)
    nodes.add("Mul", [".costs1", "next_unit"], "logits0")
    nodes.add("ScatterElements", ["next_none", ".places", ".logits0"], "logits1", axis=1)
    nodes.add("Slice", [".logits1", "i0", "im1", "i1"], "logits2")
    nodes.add("Greater", ["pos", "s0"], "later")
    nodes.add("Unsqueeze", [".later", "i1"], "later1")
    nodes.add("Where", [".later1", "next_ended", ".logits2"], "logits")
    table = helper.make_graph(list(nodes), "next", [], [helper.make_empty_tensor_value_info("next_logits")])

    graph = whole.steps
    # What only composing needs moves into the other branch.
    kept, moved, needed = [], [], {"st_out1", "st_out2", "past_last3"}
    for node in reversed(list(graph.node)):
        if needed & set(node.output):
            needed |= set(node.input)
            kept.insert(0, node)
        elif node.output[0] != "st_out0":
            moved.insert(0, node)
    compose = helper.make_graph(moved, "compose", [],
                                [helper.make_empty_tensor_value_info("st_85")])
    del graph.node[:]
    graph.node.extend(kept)
    graph.node.append(helper.make_node("If", ["dec_comp"], ["st_out0"], then_branch=compose,
                                       else_branch=table))

    texts = [""] + known
    (out / "next_rows.json").write_text(json.dumps(
        {"tokens": [EOS] + [rows_of[c] + FIRST for c in known], "pieces": ["<eos>"] + known,
         "end": 0, "max_word_tokens": 1, "zh": list(range(1, len(texts))), "en_start": [],
         "en_cont": [], "chars_zh": [0] + [1] * len(known), "chars_en": [0] * len(texts),
         "text_zh": texts, "text_en": [""] * len(texts)},
        ensure_ascii=False, separators=(",", ":")) + "\n", encoding="utf-8")


def save(model, out):
    (out / "vexa.feather.data").unlink(missing_ok=True)
    onnx.save_model(model, str(out / "vexa.feather.onnx"), save_as_external_data=True,
                    all_tensors_to_one_file=True, location="vexa.feather.data",
                    size_threshold=4096, convert_attribute=False)


def main(source, counted, folder):
    out = pathlib.Path(folder)
    units = {unit: i for i, unit in
             enumerate(json.loads((out / "unified_vocab.json").read_text("utf-8"))["units"])}
    vocabulary = json.loads((out / "tokenizer.json").read_text("utf-8"))["model"]["vocab"]
    rows_of = {text: i - FIRST for i, (text, _) in enumerate(vocabulary) if i > FIRST}
    readings = usual_readings()
    usual = np.zeros(max(rows_of.values()) + 1, np.int16)
    for text, row in rows_of.items():
        usual[row] = units.get("f:" + readings.get(text, ""), 0)

    whole = Graph(source)
    whole.constant("usual_unit", usual)
    whole.constant("kept", np.array([KEPT], np.int64))
    whole.constant("z3", np.zeros(3, np.int64))
    read_clause_in_choices(whole.choices)
    refuse_longer_choices(whole.choices)
    read_clause_in_sentences(whole.sentences)
    begin_steps_with_clause(whole.steps)
    offer_next_words(whole, rows_of, counted, out)
    save(whole.model, out)


if __name__ == "__main__":
    if len(sys.argv) != 4:
        sys.exit(__doc__)
    main(*sys.argv[1:])
