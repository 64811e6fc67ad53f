#!/usr/bin/env python3
"""Makes small models that take and give what the real speech models do.

The sound doesn't matter to them. The first answers with the language and the written
form that it was asked for, "zh itn 你好。"; the second says "你好。", or "坏" when what it
is told of earlier positions is not what it gave. Needs Debian's python3-onnx; the files
that it writes are kept in the repository.
"""

import pathlib

import numpy as np
from onnx import TensorProto, checker, helper, numpy_helper, save

FOLDER = pathlib.Path(__file__).parent
F32, I32, I64 = TensorProto.FLOAT, TensorProto.INT32, TensorProto.INT64


def constant(name, values, kind):
    return numpy_helper.from_array(np.array(values, dtype=kind), name)


def value(name, kind, shape):
    return helper.make_tensor_value_info(name, kind, shape)


def write(name, nodes, inputs, outputs, constants, metadata=None):
    graph = helper.make_graph(nodes, name, inputs, outputs, constants)
    model = helper.make_model(graph, opset_imports=[helper.make_opsetid("", 17)])
    model.ir_version = 8
    helper.set_model_props(model, metadata or {})
    checker.check_model(model)
    save(model, FOLDER / f"{name}.onnx")


def sense_voice():
    """Tokens 16 and on stand for the numbers that choose language and written form."""
    node = helper.make_node
    write(
        "sense_voice",
        [
            node("Concat", ["language", "text_norm"], ["asked"], axis=0),
            node("Cast", ["asked"], ["asked_long"], to=I64),
            node("Add", ["asked_long", "sixteen"], ["first"]),
            node("Concat", ["first", "hello"], ["tokens"], axis=0),
            node("Unsqueeze", ["tokens", "zero"], ["row"]),
            node("OneHot", ["row", "kinds", "off_on"], ["logits"]),
        ],
        [
            value("x", F32, [1, "rows", 560]),
            value("x_length", I32, [1]),
            value("language", I32, [1]),
            value("text_norm", I32, [1]),
        ],
        [value("logits", F32, [1, "frames", 32])],
        [
            constant("sixteen", [16], np.int64),
            constant("hello", [1], np.int64),
            constant("zero", [0], np.int64),
            constant("kinds", 32, np.int64),
            constant("off_on", [0, 1], np.float32),
        ],
        {
            "model_type": "sense_voice_ctc",
            "lfr_window_size": "7",
            "lfr_window_shift": "6",
            "neg_mean": ",".join(["0"] * 560),
            "inv_stddev": ",".join(["1"] * 560),
            "vocab_size": "32",
        },
    )
    names = {1: "▁你好。", 16: "▁auto", 19: "▁zh", 20: "▁en", 23: "▁yue", 30: "▁itn", 31: "▁plain"}
    lines = [f"{names.get(i, f'<|{i}|>')} {i}\n" for i in range(32)]
    (FOLDER / "sense_voice.tokens.txt").write_text("".join(lines), encoding="utf-8")


def encoder():
    """13 rows for each second of sound, which tell how loud its lowest band is."""
    node = helper.make_node
    write(
        "qwen_encoder",
        [
            node("Slice", ["mel", "from", "to", "axis"], ["lowest"]),
            node("Reshape", ["lowest", "seconds"], ["each"]),
            node("ReduceMean", ["each"], ["loud"], axes=[1], keepdims=1),
            node("Tile", ["loud", "wide"], ["wider"]),
            node("Reshape", ["wider", "rows"], ["audio"]),
        ],
        [value("mel", F32, [1, 128, "frames"]), value("mel_len", I64, [1])],
        [value("audio", F32, ["sounds", 1024])],
        [
            constant("from", [0], np.int64),
            constant("to", [1], np.int64),
            constant("axis", [1], np.int64),
            constant("seconds", [-1, 100], np.int64),
            constant("wide", [1, 13 * 1024], np.int64),
            constant("rows", [-1, 1024], np.int64),
        ],
    )


def decoder():
    """Each position remembers its own number. Tokens: 1 你, 2 好, 3 。, 4 the end, 5 坏."""
    node = helper.make_node
    layers = [f"{kind}_{layer}" for layer in range(28) for kind in ("key", "value")]
    nodes = [
        node("Shape", ["past_key_0"], ["past_shape"]),
        node("Gather", ["past_shape", "two"], ["past_length"]),
        node("Shape", ["input_ids"], ["ids_shape"]),
        node("Gather", ["ids_shape", "one"], ["new_length"]),
        node("Add", ["past_length", "new_length"], ["length"]),
        node("Range", ["past_length", "length", "one"], ["new_numbers"]),
        node("Cast", ["new_numbers"], ["new_floats"], to=F32),
        node("Reshape", ["new_floats", "as_positions"], ["new_column"]),
        node("Tile", ["new_column", "heads"], ["new"]),
    ]
    nodes += [
        node("Concat", [f"past_{name}", "new"], [f"present_{name}"], axis=2) for name in layers
    ]
    nodes += [
        node("Range", ["zero", "length", "one"], ["numbers"]),
        node("Cast", ["numbers"], ["floats"], to=F32),
        node("Reshape", ["floats", "as_positions"], ["column"]),
        node("Sub", ["present_value_27", "column"], ["wrong"]),
        node("Abs", ["wrong"], ["how_wrong"]),
        node("ReduceMax", ["how_wrong"], ["worst"], keepdims=0),
        node("Greater", ["worst", "nothing"], ["broken"]),
        node("Gather", ["input_ids", "last"], ["last_id"], axis=1),
        node("Gather", ["after", "last_id"], ["next"]),
        node("Where", ["broken", "bad", "next"], ["token"]),
        node("OneHot", ["token", "kinds", "off_on"], ["logits"]),
    ]
    memory = [1, 8, "past", 128]
    write(
        "qwen_decoder",
        nodes,
        [value("input_ids", I64, [1, "ids"]), value("audio", F32, ["sounds", 1024])]
        + [value(f"past_{name}", F32, memory) for name in layers],
        [value("logits", F32, [1, 1, 16])]
        + [value(f"present_{name}", F32, [1, 8, "all", 128]) for name in layers],
        [
            constant("zero", 0, np.int64),
            constant("one", 1, np.int64),
            constant("two", 2, np.int64),
            constant("as_positions", [1, 1, -1, 1], np.int64),
            constant("heads", [1, 8, 1, 128], np.int64),
            constant("nothing", 0, np.float32),
            constant("last", [-1], np.int64),
            # What follows a token: any but those of the text begins it.
            constant("after", [1, 2, 3, 4, 1, 4] + [1] * 10, np.int64),
            constant("bad", 5, np.int64),
            constant("kinds", 16, np.int64),
            constant("off_on", [0, 1], np.float32),
        ],
    )


sense_voice()
encoder()
decoder()
