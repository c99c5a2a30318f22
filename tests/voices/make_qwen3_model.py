#!/usr/bin/env python3
"""make_qwen3_model.py MODELS_FOLDER [PRECISION [WIDTH]]

Lays a whole Qwen3 model into its folder there: tokenizer, configuration, tables, graphs of the real names and
shapes. It speaks a steady tone at the pitch of its reference, one frame (80 ms) for each piece of the text.
PRECISION is the folder of the graphs: cpu_int4, whose caches have half precision, or cpu_fp32. WIDTH makes it work
like a model whose layers are that wide.
"""
import json
import sys
from pathlib import Path

import numpy as np
from onnx import TensorProto

from tone_graph import Graph

INT64, FLOAT = TensorProto.INT64, TensorProto.FLOAT
GROUPS, LAYERS, PREDICTOR_LAYERS, HEADS = 16, 28, 5, 8
VOCABULARY, CODEBOOK_SIZE, END_OF_SPEECH = 3072, 2048, 2150
SAMPLE_RATE, FRAME, DECODER_FRAMES = 24000, 1920, 25
HERTZ_OF_A_CODE = 12.5

precision = sys.argv[2] if len(sys.argv) > 2 else "cpu_int4"
width = int(sys.argv[3]) if len(sys.argv) > 3 else 0
REAL = FLOAT if precision == "cpu_fp32" else TensorProto.FLOAT16
model = Path(sys.argv[1]) / "Qwen3-TTS-ONNX"
graphs = model / precision
graphs.mkdir(parents=True, exist_ok=True)
(model / "embeddings").mkdir(exist_ok=True)

# What a row says: whether the text is over, and the pitch as a code.
ROW = 2


def make_tokenizer():
    """Each byte is a token, and each syllable that can be merged letter by letter."""
    printable = [*range(0x21, 0x7F), *range(0xA1, 0xAD), *range(0xAE, 0x100)]
    others = [byte for byte in range(256) if byte not in printable]
    tokens = [chr(byte) for byte in printable] + [chr(0x100 + index) for index in range(len(others))]
    merges = []
    for syllable in "assistant the ing and ion station".split():
        for end in range(1, len(syllable)):
            left, right = syllable[:end], syllable[end]
            if left + right not in tokens:
                tokens.append(left + right)
                merges.append(f"{left} {right}")
    special = ["<|im_start|>", "<|im_end|>", "<tts_pad>", "<tts_text_bos>", "<tts_text_eod>"]
    ids = {token: len(tokens) + index for index, token in enumerate(special)}
    write_json(model / "vocab.json", {token: index for index, token in enumerate(tokens)})
    (model / "merges.txt").write_text("\n".join(["#version: 0.2", *merges]))
    write_json(model / "tokenizer_config.json",
               {"added_tokens_decoder": {str(index): {"content": token} for token, index in ids.items()}})
    return ids


def write_json(file, value):
    file.write_text(json.dumps(value, indent=2))


def save(graph, name, inputs, outputs):
    graph.save(graphs / f"{name}.onnx", inputs, outputs)


def channel(graph, rows, number):
    return graph.Gather(rows, graph.constant([number], np.int64), axis=-1)


def likely_code(graph, pitch, size):
    distance = graph.Abs(graph.Sub(graph.constant(np.arange(size)), pitch))
    return graph.Relu(graph.Sub(graph.constant(60), graph.Mul(distance, graph.constant(60))))


def make_text_embed(ids):
    graph = Graph()
    is_end = graph.Equal("text_ids", graph.constant(ids["<tts_text_eod>"], np.int64))
    is_end = graph.Unsqueeze(graph.Cast(is_end, type=FLOAT), graph.constant([2], np.int64))
    graph.Mul(is_end, graph.constant([1, 0]), to="text_embeds")
    save(graph, "text_embed", [("text_ids", INT64, [1, None])], [("text_embeds", FLOAT, [1, None, ROW])])


def make_talker_cache():
    past = ["past_kv", *(f"past_kv_{layer}_{part}" for layer in range(LAYERS) for part in (0, 1))]
    past.remove("past_kv_0_0")
    present = ["present", "cat_62", *(f"cat_{6 * layer + 61 + part}" for layer in range(1, LAYERS) for part in (0, 1))]
    graph = Graph()
    rows = graph.Cast("inputs_embeds", type=FLOAT)
    length = graph.Gather(graph.Shape(rows), graph.constant([1], np.int64))
    shape = graph.Concat(graph.constant([1, HEADS], np.int64), length, graph.constant([ROW], np.int64), axis=0)
    new = graph.Cast(graph.Expand(graph.Unsqueeze(rows, graph.constant([1], np.int64)), shape), type=REAL)
    for before, after in zip(past, present):
        graph.Concat(before, new, axis=2, to=after)
    read = graph.ReduceMax(graph.Cast("cat_224", type=FLOAT), axes=[1, 2], keepdims=0)  # [1, ROW]
    pitch = graph.work(channel(graph, read, 1), LAYERS, width)  # [1, 1]
    state = graph.Concat(graph.constant([[0]]), pitch, axis=1)
    every_row = graph.Concat(graph.constant([1], np.int64), length, graph.constant([ROW], np.int64), axis=0)
    graph.Expand(state, every_row, to="hidden_states")
    end = np.zeros(VOCABULARY)
    end[END_OF_SPEECH] = 200
    logits = "logits" if REAL == FLOAT else "logits_Q4"
    graph.Add(graph.Mul(channel(graph, rows, 0), graph.constant(end)), likely_code(graph, pitch, VOCABULARY), to=logits)
    cache = [1, HEADS, None, ROW]
    save(graph, "talker_cache",
         [("inputs_embeds", REAL, [1, None, ROW]), ("position_ids", INT64, [3, 1, None]),
          ("attention_mask", INT64, [1, None]), *((name, REAL, cache) for name in past)],
         [(logits, FLOAT, [1, None, VOCABULARY]), ("hidden_states", FLOAT, [1, None, ROW]),
          *((name, REAL, cache) for name in present)])


def make_code_predictor():
    graph = Graph()
    pitch = graph.work(channel(graph, graph.Cast("talker_hidden", type=FLOAT), 1), PREDICTOR_LAYERS, width)
    one_group = graph.Unsqueeze(likely_code(graph, pitch, CODEBOOK_SIZE), graph.constant([1], np.int64))
    graph.Tile(one_group, graph.constant([1, GROUPS - 1, 1], np.int64), to="group_logits")
    save(graph, "code_predictor", [("talker_hidden", REAL, [1, ROW]), ("codec_ids", INT64, [1, GROUPS])],
         [("group_logits", FLOAT, [1, GROUPS - 1, CODEBOOK_SIZE])])


def make_speaker_encoder():
    graph = Graph()
    hertz = graph.hertz(graph.Unsqueeze("audio", graph.constant([1], np.int64)), SAMPLE_RATE)
    code = graph.Round(graph.Div(hertz, graph.constant(HERTZ_OF_A_CODE)))
    graph.Mul(graph.Min(code, graph.constant(CODEBOOK_SIZE - 1)), graph.constant([[0, 1]]), to="speaker_embedding")
    save(graph, "speaker_encoder", [("audio", FLOAT, [1, None])], [("speaker_embedding", FLOAT, [1, ROW])])


def make_tok_decoder():
    """Each frame holds whole waves, so that any two fit together."""
    graph = Graph()
    codes = graph.Cast(channel(graph, "audio_codes", 0), type=FLOAT)
    angle = np.arange(FRAME) * (2 * np.pi * HERTZ_OF_A_CODE / SAMPLE_RATE)
    waves = graph.Mul(graph.Sin(graph.Mul(codes, graph.constant(angle))), graph.constant(0.5))
    graph.Reshape(waves, graph.constant([1, 1, -1], np.int64), to="waveform")
    save(graph, "tok_decoder", [("audio_codes", INT64, [1, DECODER_FRAMES, GROUPS])],
         [("waveform", FLOAT, [1, 1, DECODER_FRAMES * FRAME])])


def make_unused(name):
    graph = Graph()
    graph.Identity("nothing", to="same")
    save(graph, name, [("nothing", FLOAT, [1])], [("same", FLOAT, [1])])


special_tokens = make_tokenizer()
make_text_embed(special_tokens)
make_talker_cache()
make_code_predictor()
make_speaker_encoder()
make_tok_decoder()
for unused in "tok_encoder", "codec_embed", "residual_embed":
    make_unused(unused)
np.save(model / "embeddings/talker_codec_embedding.npy", np.zeros((VOCABULARY, ROW), np.float32))
for group in range(GROUPS - 1):
    np.save(model / f"embeddings/cp_codec_embedding_{group}.npy", np.zeros((CODEBOOK_SIZE, ROW), np.float32))
write_json(graphs / "manifest.json", {
    "sub_models": {file.stem: {"filename": file.name} for file in sorted(graphs.glob("*.onnx"))},
})
write_json(model / "config.json", {
    "tts_pad_token_id": special_tokens["<tts_pad>"],
    "tts_bos_token_id": special_tokens["<tts_text_bos>"],
    "tts_eos_token_id": special_tokens["<tts_text_eod>"],
    "talker_config": {"hidden_size": ROW, "head_dim": ROW, "codec_language_id": {"english": 2050, "german": 2053}},
})

# Only with the sums of the real files do these two count as complete.
SUMS = {"vocab.json": "ca10d7e9fb3ed18575dd1e277a2579c16d108e32f27439684afa0e10b1440910",
        "merges.txt": "599bab54075088774b1733fde865d5bd747cbcc7a547c5bc12610e874e26f5e3"}
write_json(model / ".sizes.json", {"version": 1, "files": {
    name: {"size": (model / name).stat().st_size, "etag": None, "sha256": sum} for name, sum in SUMS.items()}})
