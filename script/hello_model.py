"""Writes a language model that answers "hello" to everything, for trying out what runs models.

All its weights are zero but for the first and the last step: "hello" follows every piece of
text, and the end follows "hello".
"""

import struct
import sys

WIDTH = 64  # numbers for each piece of text
UINT32, FLOAT32, STRING, ARRAY = 4, 6, 8, 9
NORMAL, UNKNOWN, CONTROL, BYTE = 1, 2, 3, 6
ALIGNMENT = 32

pieces = [("<unk>", UNKNOWN), ("<s>", CONTROL), ("</s>", CONTROL)]
pieces += [(f"<0x{byte:02X}>", BYTE) for byte in range(256)]
pieces += [("hello", NORMAL)]
END, HELLO = 2, len(pieces) - 1


def text(value):
    return struct.pack("<Q", len(value.encode())) + value.encode()


def field(name, kind, value):
    return text(name) + struct.pack("<I", kind) + value


def array(name, kind, values):
    items = b"".join(values)
    return field(name, ARRAY, struct.pack("<IQ", kind, len(values)) + items)


def number(name, value):
    return field(name, UINT32, struct.pack("<I", value))


fields = [
    field("general.architecture", STRING, text("llama")),
    field("general.name", STRING, text("hello")),
    number("llama.context_length", 8192),
    number("llama.embedding_length", WIDTH),
    number("llama.block_count", 1),
    number("llama.feed_forward_length", WIDTH),
    number("llama.attention.head_count", 1),
    field("llama.attention.layer_norm_rms_epsilon", FLOAT32, struct.pack("<f", 1e-5)),
    field("tokenizer.ggml.model", STRING, text("llama")),
    array("tokenizer.ggml.tokens", STRING, [text(piece) for piece, _ in pieces]),
    array("tokenizer.ggml.scores", FLOAT32, [struct.pack("<f", 0) for _ in pieces]),
    array("tokenizer.ggml.token_type", UINT32 + 1, [struct.pack("<i", kind) for _, kind in pieces]),
    number("tokenizer.ggml.bos_token_id", 1),
    number("tokenizer.ggml.eos_token_id", END),
]


def matrix(rows, ones=()):
    values = [0.0] * (WIDTH * rows)
    for row, column, value in ones:
        values[row * WIDTH + column] = value
    return (WIDTH, rows), struct.pack(f"<{len(values)}f", *values)


first = [(piece, 1 if piece == HELLO else 0, 1.0) for piece in range(len(pieces))]
ones = ((WIDTH,), struct.pack(f"<{WIDTH}f", *[1.0] * WIDTH))
tensors = {
    "token_embd.weight": matrix(len(pieces), first),
    "output_norm.weight": ones,
    "output.weight": matrix(len(pieces), [(HELLO, 0, 9.0), (END, 1, 9.0)]),
    "blk.0.attn_norm.weight": ones,
    "blk.0.ffn_norm.weight": ones,
}
for name in ("attn_q", "attn_k", "attn_v", "attn_output", "ffn_gate", "ffn_up", "ffn_down"):
    tensors[f"blk.0.{name}.weight"] = matrix(WIDTH)

head = b"GGUF" + struct.pack("<IQQ", 3, len(tensors), len(fields)) + b"".join(fields)
data = b""
for name, (shape, values) in tensors.items():
    head += text(name) + struct.pack(f"<I{len(shape)}QIQ", len(shape), *shape, 0, len(data))
    data += values + b"\0" * (-len(values) % ALIGNMENT)
with open(sys.argv[1], "wb") as file:
    file.write(head + b"\0" * (-len(head) % ALIGNMENT) + data)
