#!/usr/bin/env python3
"""make_chatterbox_model.py MODELS_FOLDER [q4f16|fp16] [WIDTH]

Lays a whole Chatterbox model into its folder there: graphs of the real names and shapes. It speaks a steady tone at
the pitch of its reference, about as long as a person would need for the text. Its caches are in half precision; the
fp16 model takes and gives other types wherever the engine allows it. With a WIDTH it works like a real model of that
width.
"""
import sys
from pathlib import Path

import numpy as np
from onnx import TensorProto

from tone_graph import Graph

FLOAT, HALF, INT64 = TensorProto.FLOAT, TensorProto.FLOAT16, TensorProto.INT64
LAYERS, HEADS, HEAD_SIZE, VOCABULARY = 30, 16, 64, 6564
SPEECH_TOKEN, START_SPEECH, STOP_SPEECH = 3000, 6561, 6562  # text tokens are below SPEECH_TOKEN
SAMPLE_RATE, TOKEN_SAMPLES = 24000, 960
TOKENS_OF_A_TEXT_TOKEN = 3

folder = Path(sys.argv[1]) / "Chatterbox-Multilingual-ONNX/onnx"
precision = sys.argv[2] if len(sys.argv) > 2 else "q4f16"
width = int(sys.argv[3]) if len(sys.argv) > 3 else 0
folder.mkdir(parents=True, exist_ok=True)


def save(graph, name, inputs, outputs):
    graph.save(folder / f"{name}.onnx", inputs, outputs)
    (folder / f"{name}.onnx_data").write_text("The weights are in the graph.")  # the real ones are here


def make_speech_encoder():
    graph = Graph()
    audio_tokens = INT64 if precision == "q4f16" else TensorProto.INT32
    sound = graph.Unsqueeze("audio_values", graph.constant([1], np.int64))
    hertz = graph.Reshape(graph.hertz(sound, SAMPLE_RATE), graph.constant([1, 1], np.int64))
    graph.Identity(hertz, to="speaker_embeddings")
    graph.Identity(graph.constant(np.zeros((1, 5, 80))), to="speaker_features")
    graph.Identity(graph.constant(np.zeros((1, 4, 1))), to="audio_features")
    graph.Cast(graph.constant([[1, 2, 3]]), type=audio_tokens, to="audio_tokens")
    save(graph, "speech_encoder", [("audio_values", FLOAT, [1, None])],
         [("audio_features", FLOAT, [1, 4, 1]), ("audio_tokens", audio_tokens, [1, 3]),
          ("speaker_embeddings", FLOAT, [1, 1]), ("speaker_features", FLOAT, [1, 5, 80])])


def make_embed_tokens():
    """What a token adds to the speech that is still to come: text some, speech takes one away."""
    graph = Graph()
    speech = graph.constant(SPEECH_TOKEN, np.int64)
    start = graph.constant(START_SPEECH, np.int64)
    of_text = graph.Where(graph.Less("input_ids", speech), graph.constant(TOKENS_OF_A_TEXT_TOKEN), graph.constant(-1))
    rows = graph.Where(graph.Less("input_ids", start), of_text, graph.constant(0))
    graph.Unsqueeze(rows, graph.constant([2], np.int64), to="inputs_embeds")
    save(graph, "embed_tokens",
         [("input_ids", INT64, [1, None]), ("position_ids", INT64, [1, None]), ("exaggeration", FLOAT, [1])],
         [("inputs_embeds", FLOAT, [1, None, 1])])


def make_language_model():
    """Each position of its caches keeps what was read there; their sum says how much is still to be spoken."""
    graph = Graph()
    embeds_type, present_type = (HALF, HALF) if precision == "q4f16" else (FLOAT, FLOAT)
    rows = graph.Cast("inputs_embeds", type=HALF)
    shape = graph.constant([1, HEADS, 1, HEAD_SIZE], np.int64)
    new = graph.Expand(graph.Unsqueeze(rows, graph.constant([1], np.int64)), shape)
    caches = [f"{layer}.{kind}" for layer in range(LAYERS) for kind in ("key", "value")]
    for name in caches:
        graph.Cast(graph.Concat(f"past_key_values.{name}", new, axis=2), type=present_type, to=f"present.{name}")

    read = graph.Cast("present.0.key", type=FLOAT)
    left = graph.Div(graph.ReduceSum(read, keepdims=0), graph.constant(HEADS * HEAD_SIZE))
    left = graph.work(left, LAYERS, width)
    certain = np.zeros((2, 1, 1, VOCABULARY))
    certain[0, ..., SPEECH_TOKEN] = certain[1, ..., STOP_SPEECH] = 40
    logits = graph.Where(graph.Greater(left, graph.constant(0.5)), *map(graph.constant, certain))
    every_row = graph.Unsqueeze(graph.Gather(graph.Shape("inputs_embeds"), graph.constant(1, np.int64), axis=0),
                                graph.constant([0], np.int64))
    one = graph.constant([1], np.int64)
    graph.Expand(logits, graph.Concat(one, every_row, one, axis=0), to="logits")
    save(graph, f"language_model_{precision}",
         [("inputs_embeds", embeds_type, [1, None, 1]), ("attention_mask", INT64, [1, None]),
          *((f"past_key_values.{name}", HALF, [1, HEADS, None, HEAD_SIZE]) for name in caches)],
         [("logits", FLOAT, [1, None, VOCABULARY]),
          *((f"present.{name}", present_type, [1, HEADS, None, HEAD_SIZE]) for name in caches)])


def make_conditional_decoder():
    graph = Graph()
    is_speech = graph.Less(graph.constant(SPEECH_TOKEN - 1, np.int64), "speech_tokens")
    tokens = graph.ReduceSum(graph.Cast(is_speech, type=INT64), keepdims=0)
    samples = graph.Mul(tokens, graph.constant(TOKEN_SAMPLES, np.int64))
    time = graph.Range(graph.constant(0, np.int64), samples, graph.constant(1, np.int64))
    angle = graph.Mul(graph.Cast(time, type=FLOAT), graph.constant(2 * np.pi / SAMPLE_RATE))
    graph.Mul(graph.Sin(graph.Mul(angle, "speaker_embeddings")), graph.constant(0.5), to="waveform")
    save(graph, "conditional_decoder",
         [("speech_tokens", INT64, [1, None]), ("speaker_embeddings", FLOAT, [1, 1]),
          ("speaker_features", FLOAT, [1, 5, 80])],
         [("waveform", FLOAT, [1, None])])


make_speech_encoder()
make_embed_tokens()
make_language_model()
make_conditional_decoder()
