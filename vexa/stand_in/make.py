#!/usr/bin/env python3
"""Makes a small text model that knows nothing but which character follows which.

Of the text before the caret it sees the last character, of each choice the first, and
looks the pair up in a table. Needs Debian's python3-onnx; the files that it writes are
kept in the repository.
"""

import json
import pathlib

import numpy as np
from onnx import TensorProto, checker, helper, numpy_helper, save

FOLDER = pathlib.Path(__file__).parent
SPECIAL = ["<pad>", "<bos>", "<eos>", "<mask>", "<unk>"]
PIECES = SPECIAL + ["▁", ":", "喝", "水", "谁", "睡"]
PAIRS = {"喝水": -0.5, "喝谁": -4, "喝睡": -5}
UNSEEN = -9
# Behind a choice's marker stand the word mark and the first character.
FIRST_CHARACTER = 2
# The text ends before the last token.
LAST_CHARACTER = -2


def write_tokenizer():
    vocab = [[piece, 0 if piece in SPECIAL else -2] for piece in PIECES]
    added = [{"id": PIECES.index(piece), "content": piece} for piece in SPECIAL]
    model = {"type": "Unigram", "unk_id": PIECES.index("<unk>"), "vocab": vocab}
    text = json.dumps({"model": model, "added_tokens": added}, ensure_ascii=False, indent=1)
    (FOLDER / "tokenizer.json").write_text(text + "\n", encoding="utf-8")


def write_graph():
    table = np.full((len(PIECES), len(PIECES)), UNSEEN, np.float32)
    for (first, second), logit in PAIRS.items():
        table[PIECES.index(first), PIECES.index(second)] = logit
    constants = [
        numpy_helper.from_array(table, "table"),
        numpy_helper.from_array(np.array([-1], np.int64), "flat"),
        numpy_helper.from_array(np.array(LAST_CHARACTER, np.int64), "last"),
        numpy_helper.from_array(np.array(FIRST_CHARACTER, np.int64), "behind_marker"),
    ]
    node = helper.make_node
    nodes = [
        node("Reshape", ["input_ids", "flat"], ["ids"]),
        node("Gather", ["ids", "last"], ["before"]),
        node("Gather", ["table", "before"], ["followers"]),
        node("Add", ["marker_pos", "behind_marker"], ["places"]),
        node("Gather", ["ids", "places"], ["choices"]),
        node("Gather", ["followers", "choices"], ["logits"]),
    ]
    value = helper.make_tensor_value_info
    inputs = [
        value("input_ids", TensorProto.INT64, [1, "tokens"]),
        value("attention_mask", TensorProto.INT64, [1, "tokens"]),
        value("marker_pos", TensorProto.INT64, [1, "choices"]),
        value("marker_mask", TensorProto.BOOL, [1, "choices"]),
        value("qtype", TensorProto.INT64, [1]),
    ]
    outputs = [value("logits", TensorProto.FLOAT, [1, "choices"])]
    graph = helper.make_graph(nodes, "pairs", inputs, outputs, constants)
    model = helper.make_model(graph, opset_imports=[helper.make_opsetid("", 17)])
    model.ir_version = 8
    checker.check_model(model)
    save(model, FOLDER / "vexa.int8g.onnx")


write_tokenizer()
write_graph()
