#!/usr/bin/env python3
"""make_whisper_model.py FILE LANGUAGE TEXT SECONDS [WIDTH LAYERS]

Writes a Whisper model that hears the same in every sound: TEXT, for SECONDS at a time, and English in silence.
The position alone tells the next token, loudness the language. A real model's WIDTH and LAYERS make it work as long as that one.
"""
import struct
import sys

import numpy as np

file, language, text, seconds = sys.argv[1:5]
width, layers = map(int, sys.argv[5:7] or (64, 1))
heads = width // 64

WORDS, VOCABULARY, MELS, SOUND_LENGTH, TEXT_LENGTH = 50257, 51865, 80, 1500, 448
END_OF_TEXT, FIRST_LANGUAGE, FIRST_TIME = 50257, 50259, 50364
LANGUAGES = ["en", "zh"]

# Where each of these stands, the next token is known: first the language, then the text between two times.
TEXT_TOKEN = 1000
LOUD = 9  # the place in the layers that tells of sound
answers = {
    0: FIRST_LANGUAGE,
    2: FIRST_TIME,
    3: TEXT_TOKEN,
    4: FIRST_TIME + round(float(seconds) / 0.02),
    5: END_OF_TEXT,
}
tokens = np.zeros((VOCABULARY, width))
positions = np.zeros((TEXT_LENGTH, width))
for place, (position, token) in enumerate(answers.items()):
    tokens[token, place] = 1
    positions[position, place] = 100
tokens[FIRST_LANGUAGE + LANGUAGES.index(language), LOUD] = 1

with open(file, "wb") as out:
    out.write(struct.pack("<12i", 0x67676D6C, VOCABULARY, SOUND_LENGTH, width, heads, layers,
                          TEXT_LENGTH, width, heads, layers, MELS, 1))
    out.write(struct.pack("<2i", MELS, 201))
    out.write(np.full((MELS, 201), 0.01, np.float32).tobytes())
    out.write(struct.pack("<i", WORDS))
    for token in range(WORDS):
        word = {0: " ", TEXT_TOKEN: text}.get(token, f"t{token}").encode()
        out.write(struct.pack("<i", len(word)) + word)

    def tensor(name, values, half=False):
        values = np.asarray(values, np.float16 if half else np.float32)
        out.write(struct.pack("<3i", values.ndim, len(name), int(half)))
        out.write(struct.pack(f"<{values.ndim}i", *reversed(values.shape)))
        out.write(name.encode() + values.tobytes())

    def one_at(place, shape, value):
        values = np.zeros(shape)
        if place:
            values[place] = value
        return values

    def weight(name, *shape, at=None, value=1):
        tensor(name + ".weight", one_at(at, shape, value), half=len(shape) > 1)

    def bias(name, *shape, at=None, value=1):
        tensor(name + ".bias", one_at(at, shape, value))

    def attention(name):
        listens = name.endswith("cross_attn")  # to where it is loudest
        weight(name + "_ln", width)
        bias(name + "_ln", width)
        for part in "query", "key", "value", "out":
            weight(f"{name}.{part}", width, width, at=listens and part != "query" and (LOUD, LOUD),
                   value=50 if part == "out" else 1)
            if part != "key":
                bias(f"{name}.{part}", width, at=listens and part == "query" and LOUD, value=100)

    def block(name, *attentions):
        for part in attentions:
            attention(f"{name}.{part}")
        weight(name + ".mlp_ln", width)
        bias(name + ".mlp_ln", width)
        weight(name + ".mlp.0", 4 * width, width)
        bias(name + ".mlp.0", 4 * width)
        weight(name + ".mlp.2", width, 4 * width)
        bias(name + ".mlp.2", width)

    tensor("encoder.positional_embedding", np.zeros((SOUND_LENGTH, width)))
    weight("encoder.conv1", width, MELS, 3, at=(LOUD, 0, 1))
    bias("encoder.conv1", width, 1)
    weight("encoder.conv2", width, width, 3, at=(LOUD, LOUD, 1))
    bias("encoder.conv2", width, 1)
    tensor("encoder.ln_post.weight", np.ones(width))
    bias("encoder.ln_post", width)
    tensor("decoder.positional_embedding", positions)
    tensor("decoder.token_embedding.weight", tokens, half=True)
    tensor("decoder.ln.weight", np.full(width, 10.0))
    bias("decoder.ln", width)
    for layer in range(layers):
        block(f"encoder.blocks.{layer}", "attn")
        block(f"decoder.blocks.{layer}", "attn", "cross_attn")
