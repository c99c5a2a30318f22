#!/usr/bin/env python3
"""make_moss_model.py MODELS_FOLDER [WIDTH]

Lays a whole MOSS model into its two folders there: tokenizer, manifest, meta files, graphs of the real names
and shapes. It speaks a steady tone at the pitch of its reference (225 Hz without one), about as long as a person
would need for the text. A real model's WIDTH (768) makes it work as long as that one.
"""
import json
import subprocess
import sys
import tempfile
from pathlib import Path

import numpy as np
from onnx import TensorProto

from tone_graph import Graph

FLOAT, INT32 = TensorProto.FLOAT, TensorProto.INT32
CODEBOOKS, CODEBOOK_SIZE, LAYERS = 16, 1024, 12
SAMPLE_RATE, FRAME = 48000, 3840  # samples of one frame
HERTZ_OF_A_CODE, PLAIN_CODE = 12.5, 18

models = Path(sys.argv[1])
width = int(sys.argv[2]) if len(sys.argv) > 2 else 0
speech = models / "MOSS-TTS-Nano-100M-ONNX"
codec = models / "MOSS-Audio-Tokenizer-Nano-ONNX"
speech.mkdir(parents=True, exist_ok=True)
codec.mkdir(parents=True, exist_ok=True)

# Letters and a few syllables; everything else is written as its bytes.
LETTERS = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789.,!?'"
SYLLABLES = "the and ing ion ent tion is to of in you that it he was for on are with as his they be at".split()
with tempfile.TemporaryDirectory() as folder:
    text = Path(folder) / "text"
    text.write_text("\n".join([*LETTERS, *SYLLABLES * 20]))
    subprocess.run(["spm_train", f"--input={text}", f"--model_prefix={folder}/tokenizer", "--vocab_size=380",
                    "--hard_vocab_limit=false", "--byte_fallback", "--character_coverage=1.0",
                    "--minloglevel=2"], check=True, capture_output=True)
    (speech / "tokenizer.model").write_bytes((Path(folder) / "tokenizer.model").read_bytes())
# Text tokens come first.
IM_START, IM_END, AUDIO_START, AUDIO_END, USER_SLOT, ASSISTANT_SLOT, PAD = range(400, 407)
VOCABULARY, AUDIO_PAD = 407, 1024

HIDDEN = ["frames left", "code of the pitch"]  # what the hidden state holds
CACHE = [(f"{{}}_{kind}_{layer}", FLOAT, [1, None, 1, len(HIDDEN)])
         for layer in range(LAYERS) for kind in ("key", "value")]


def named(entries, when):
    return [(name.format(when), *rest) for name, *rest in entries]


def cache(when):
    return named(CACHE, when)


def column(graph, rows, number):
    return graph.Gather(rows, graph.constant(number, np.int64), axis=2)


def make_prefill():
    graph = Graph()
    text = column(graph, "input_ids", 0)
    is_text = graph.Less(text, graph.constant(IM_START, np.int32))
    tokens = graph.ReduceSum(graph.Cast(is_text, type=FLOAT), keepdims=1)
    frames = graph.Ceil(graph.Add(graph.Mul(tokens, graph.constant(0.6)), graph.constant(4)))
    is_reference = graph.Equal(text, graph.constant(USER_SLOT, np.int32))
    codes = graph.Cast(column(graph, "input_ids", 1), type=FLOAT)
    heard = graph.ReduceMax(graph.Where(is_reference, codes, graph.constant(0)), keepdims=1)
    code = graph.Where(graph.Greater(heard, graph.constant(0)), heard, graph.constant(PLAIN_CODE))
    state = graph.Concat(graph.work(frames, LAYERS, width), code, axis=1)  # [1, 2]
    state = graph.Unsqueeze(state, graph.constant([1], np.int64))  # [1, 1, 2]
    length = graph.Shape("input_ids")
    every_row = graph.Concat(graph.constant([1], np.int64),
                             graph.Gather(length, graph.constant([1], np.int64)),
                             graph.constant([len(HIDDEN)], np.int64), axis=0)
    hidden = graph.Expand(state, every_row, to="global_hidden")
    for name, *_ in cache("present"):
        graph.Unsqueeze(hidden, graph.constant([2], np.int64), to=name)
    graph.save(speech / "moss_tts_prefill.onnx",
               [("input_ids", INT32, [1, None, 1 + CODEBOOKS]), ("attention_mask", INT32, [1, None])],
               [("global_hidden", FLOAT, [1, None, len(HIDDEN)]), *cache("present")])


def make_decode_step():
    graph = Graph()
    newest = graph.Gather("past_key_0", graph.constant([-1], np.int64), axis=1)
    following = graph.work(graph.Sub(newest, graph.constant([1, 0])), LAYERS, width)  # one frame less
    graph.Squeeze(following, graph.constant([2], np.int64), to="global_hidden")
    for (present, *_), (past, *_) in zip(cache("present"), cache("past")):
        graph.Concat(past, following, axis=1, to=present)
    graph.save(speech / "moss_tts_decode_step.onnx",
               [("input_ids", INT32, [1, 1, 1 + CODEBOOKS]), ("past_valid_lengths", INT32, [1]),
                *cache("past")],
               [("global_hidden", FLOAT, [1, 1, len(HIDDEN)]), *cache("present")])


LOGITS = [("text_logits", FLOAT, [1, VOCABULARY]), ("audio_logits", FLOAT, [1, CODEBOOKS * CODEBOOK_SIZE])]
LOCAL_CACHE = [(f"local_{{}}_{kind}_0", FLOAT, [1, None, 1, 4]) for kind in ("key", "value")]


def state(graph, number):
    return graph.Gather("global_hidden", graph.constant([number], np.int64), axis=1)  # [1, 1]


def certain_logits(graph):
    """Whether the speech goes on, and the same code on every channel."""
    goes_on = np.zeros((1, VOCABULARY))
    goes_on[0, [ASSISTANT_SLOT, AUDIO_END]] = 20, -20
    graph.Mul(graph.Sign(graph.Sub(state(graph, 0), graph.constant(0.5))), graph.constant(goes_on),
              to="text_logits")
    distance = graph.Abs(graph.Sub(graph.constant(np.arange(CODEBOOK_SIZE)), state(graph, 1)))
    one_channel = graph.Relu(graph.Sub(graph.constant(60), graph.Mul(distance, graph.constant(60))))
    graph.Tile(one_channel, graph.constant([1, CODEBOOKS], np.int64), to="audio_logits")


def make_local_decoders():
    hidden = ("global_hidden", FLOAT, [1, len(HIDDEN)])
    graph = Graph()
    certain_logits(graph)
    position = graph.Expand(graph.work(state(graph, 0), 1, width), graph.constant([1, 1, 1, 4], np.int64))
    for name, *_ in LOCAL_CACHE:
        graph.Concat(name.format("past"), position, axis=1, to=name.format("present"))
    numbers = "text_token_id", "audio_token_id", "channel_index", "step_type", "past_valid_lengths"
    graph.save(speech / "moss_tts_local_cached_step.onnx",
               [hidden, *((name, INT32, [1]) for name in numbers), *named(LOCAL_CACHE, "past")],
               [*LOGITS, *named(LOCAL_CACHE, "present")])

    graph = Graph()
    certain_logits(graph)
    graph.save(speech / "moss_tts_local_decoder.onnx",
               [hidden, ("text_token_id", INT32, [1]), ("audio_prefix_token_ids", INT32, [1, CODEBOOKS - 1])],
               LOGITS)

    graph = Graph()
    goes_on = graph.Greater(graph.Reshape(state(graph, 0), graph.constant([1], np.int64)), graph.constant(0))
    graph.Cast(goes_on, to="should_continue", type=INT32)
    code = graph.Cast(state(graph, 1), type=INT32)
    graph.Tile(code, graph.constant([1, CODEBOOKS], np.int64), to="frame_token_ids")
    graph.save(speech / "moss_tts_local_fixed_sampled_frame.onnx",
               [hidden, ("repetition_seen_mask", INT32, [1, CODEBOOKS, CODEBOOK_SIZE]),
                ("assistant_random_u", FLOAT, [1]), ("audio_random_u", FLOAT, [1, CODEBOOKS])],
               [("should_continue", INT32, [1]), ("frame_token_ids", INT32, [1, CODEBOOKS])])


def make_encoder():
    graph = Graph()
    hertz = graph.hertz("waveform", SAMPLE_RATE)
    code = graph.Round(graph.Div(hertz, graph.constant(HERTZ_OF_A_CODE)))
    code = graph.Cast(graph.Min(code, graph.constant(CODEBOOK_SIZE - 1)), type=INT32)
    frames = graph.Div(graph.Add("input_lengths", graph.constant([FRAME - 1], np.int32)),
                       graph.constant([FRAME], np.int32))
    graph.Identity(frames, to="audio_code_lengths")
    shape = graph.Concat(graph.constant([1], np.int64), graph.Cast(frames, type=TensorProto.INT64),
                         graph.constant([CODEBOOKS], np.int64), axis=0)
    graph.Expand(code, shape, to="audio_codes")
    graph.save(codec / "moss_audio_tokenizer_encode.onnx",
               [("waveform", FLOAT, [1, 2, None]), ("input_lengths", INT32, [1])],
               [("audio_codes", INT32, [1, None, CODEBOOKS]), ("audio_code_lengths", INT32, [1])])


def make_decoder(file):
    """Each frame holds whole waves, so that any two fit together."""
    graph = Graph()
    codes = graph.Cast(graph.Gather("audio_codes", graph.constant([0], np.int64), axis=2), type=FLOAT)
    angle = np.arange(FRAME) * (2 * np.pi * HERTZ_OF_A_CODE / SAMPLE_RATE)
    waves = graph.Mul(graph.Sin(graph.Mul(codes, graph.constant(angle))), graph.constant(0.5))
    row = graph.Reshape(waves, graph.constant([1, 1, -1], np.int64))
    graph.Concat(row, row, axis=1, to="audio")
    graph.Mul("audio_code_lengths", graph.constant([FRAME], np.int32), to="audio_lengths")
    graph.save(codec / file, [("audio_codes", INT32, [1, None, CODEBOOKS]), ("audio_code_lengths", INT32, [1])],
               [("audio", FLOAT, [1, 2, None]), ("audio_lengths", INT32, [1])])


def write_json(file, value):
    file.write_text(json.dumps(value, indent=2))


make_prefill()
make_decode_step()
make_local_decoders()
make_encoder()
for name in "full", "step":
    make_decoder(f"moss_audio_tokenizer_decode_{name}.onnx")

tokens = {
    "n_vq": CODEBOOKS, "audio_pad_token_id": AUDIO_PAD, "pad_token_id": PAD, "im_start_token_id": IM_START,
    "im_end_token_id": IM_END, "audio_start_token_id": AUDIO_START, "audio_end_token_id": AUDIO_END,
    "audio_user_slot_token_id": USER_SLOT, "audio_assistant_slot_token_id": ASSISTANT_SLOT,
    "audio_codebook_sizes": [CODEBOOK_SIZE] * CODEBOOKS, "vocab_size": VOCABULARY,
}
names = [name for name, *_ in cache("present")]
write_json(speech / "browser_poc_manifest.json", {
    "model_files": {
        "tts_meta": "tts_browser_onnx_meta.json",
        "codec_meta": f"../{codec.name}/codec_browser_onnx_meta.json",
        "tokenizer_model": "tokenizer.model",
    },
    "tts_config": tokens,
    "prompt_templates": {
        "user_prompt_prefix_token_ids": [IM_END],
        "user_prompt_after_reference_token_ids": [IM_END],
        "assistant_prompt_prefix_token_ids": [IM_END, IM_START],
    },
    "generation_defaults": {"max_new_frames": 375, "sample_mode": "fixed"},
})
write_json(speech / "tts_browser_onnx_meta.json", {
    "model_config": tokens | {
        "row_width": 1 + CODEBOOKS, "hidden_size": len(HIDDEN), "global_layers": LAYERS, "global_heads": 1,
        "head_dim": len(HIDDEN), "local_layers": 1, "local_heads": 1, "local_head_dim": 4,
    },
    "onnx": {
        "prefill_output_names": ["global_hidden", *names],
        "decode_input_names": ["input_ids", "past_valid_lengths", *(name for name, *_ in cache("past"))],
        "decode_output_names": ["global_hidden", *names],
    },
    "files": {name: f"moss_tts_{name}.onnx" for name in
              ("prefill", "decode_step", "local_decoder", "local_cached_step", "local_fixed_sampled_frame")},
})
write_json(codec / "codec_browser_onnx_meta.json", {
    "codec_config": {"sample_rate": SAMPLE_RATE, "channels": 2, "downsample_rate": FRAME,
                     "num_quantizers": CODEBOOKS},
    "onnx": {
        "encode_input_names": ["waveform", "input_lengths"],
        "encode_output_names": ["audio_codes", "audio_code_lengths"],
        **{f"{step}_{kind}_names": [f"audio{part}" for part in parts]
           for step in ("decode", "decode_step")
           for kind, parts in (("input", ("_codes", "_code_lengths")), ("output", ("", "_lengths")))},
    },
    "files": {name: f"moss_audio_tokenizer_{name}.onnx" for name in ("encode", "decode_full", "decode_step")},
})

# The real graphs keep their weights in files of their own.
for file in (speech / "moss_tts_global_shared.data", speech / "moss_tts_local_shared.data",
             codec / "moss_audio_tokenizer_encode.data", codec / "moss_audio_tokenizer_decode_shared.data"):
    file.write_text("The weights are in the graphs.")
