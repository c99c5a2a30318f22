#!/usr/bin/env python3
"""make_speaker_models.py MODELS_FOLDER

Lays the two models of speaker diarization there, complete. They tell real voices apart, by their pitch alone:
within ten seconds one below 145 Hz, one up to 190 Hz and one above that; over a whole film many more.
flite's voices "rms" and "slt" and espeak-ng's "en+f4 -p 99" are such a trio.
"""
import pathlib
import sys

import numpy as np
import onnx
from onnx import TensorProto, helper, numpy_helper

RATE = 16000
node = helper.make_node


def save(file, nodes, x_shape, y_shape, constants, properties):
    graph = helper.make_graph(
        nodes,
        "voices",
        [helper.make_tensor_value_info("x", TensorProto.FLOAT, x_shape)],
        [helper.make_tensor_value_info("y", TensorProto.FLOAT, y_shape)],
        [numpy_helper.from_array(value, name) for name, value in constants.items()],
    )
    model = helper.make_model(graph, opset_imports=[helper.make_opsetid("", 13)], ir_version=8)
    helper.set_model_props(model, {name: str(value) for name, value in {"sample_rate": RATE, **properties}.items()})
    file.parent.mkdir(parents=True, exist_ok=True)
    onnx.save(model, str(file))


def floats(values):
    return np.array(values, np.float32)


def make_embedding(file):
    """The waves of the lower mel bands, averaged over time: where a voice's first harmonics lie."""
    bands, waves = 38, range(4, 14)
    places = (np.arange(bands) + 0.5) / bands
    shapes = np.cos(np.pi * np.outer(places, waves))
    save(
        file,
        [
            node("Slice", ["x", "first", "last", "axis"], ["low"]),
            node("ReduceMean", ["low"], ["mean"], axes=[1], keepdims=0),
            node("MatMul", ["mean", "shapes"], ["similar"]),
            node("Relu", ["similar"], ["y"]),
        ],
        ["N", "T", 80],
        ["N", len(waves)],
        {"first": np.array([0]), "last": np.array([bands]), "axis": np.array([2]), "shapes": floats(shapes)},
        {"output_dim": len(waves), "normalize_samples": 1, "language": "any", "framework": "wespeaker"},
    )


def make_segmentation(file):
    """For each frame: nobody, a low, a middle or a high voice, by the shift at which the sound repeats itself."""
    frame, shift, smooth = 1240, 270, 25
    limits = [0, 145, 190, 401]  # Hz
    window = np.hanning(frame)
    frequencies = np.arange(10, 1200, 10)
    waves = np.exp(2j * np.pi * np.outer(frequencies, np.arange(frame) / RATE)) * window * 4 / frame
    pitches = np.geomspace(70, 400, 60)
    taper = np.correlate(window, window, "full")[frame - 1 :]  # the window's own part in the likeness
    taper = np.interp(RATE / pitches, np.arange(frame), taper / taper[0])
    likeness = np.cos(2 * np.pi * np.outer(1 / pitches, frequencies)) / taper[:, None]

    constants = {
        "cos": floats(waves.real[:, None]),
        "sin": floats(waves.imag[:, None]),
        "likeness": floats(likeness),
        "quiet": floats(1e-3),
        "strict": floats(1e4),
        "never": floats(np.full((1, 3, 1), -1e6)),  # two voices at once
        "zero": floats(0),
        "axis": np.array([1]),
    }
    nodes = [
        node("Conv", ["x", "cos"], ["c"], strides=[shift]),
        node("Conv", ["x", "sin"], ["s"], strides=[shift]),
        node("Mul", ["c", "c"], ["cc"]),
        node("Mul", ["s", "s"], ["ss"]),
        node("Add", ["cc", "ss"], ["power"]),
        node("ReduceSum", ["power", "axis"], ["loudness"], keepdims=1),
        node("MatMul", ["likeness", "power"], ["repeats"]),
        node("Add", ["loudness", "quiet"], ["scale"]),
        node("Div", ["repeats", "scale"], ["rough"]),
        node("AveragePool", ["rough"], ["pitch"], kernel_shape=[smooth], pads=[smooth // 2, smooth // 2]),
        node("Sub", ["quiet", "loudness"], ["silence"]),
        node("Mul", ["silence", "strict"], ["nobody"]),
    ]
    for number, (lowest, highest) in enumerate(zip(limits, limits[1:])):
        constants[f"from{number}"] = np.array([np.sum(pitches < lowest)])
        constants[f"to{number}"] = np.array([np.sum(pitches < highest)])
        nodes += [
            node("Slice", ["pitch", f"from{number}", f"to{number}", "axis"], [f"range{number}"]),
            node("ReduceMax", [f"range{number}"], [f"voice{number}"], axes=[1]),
        ]
    nodes += [
        node("Mul", ["nobody", "zero"], ["zeros"]),
        node("Add", ["zeros", "never"], ["several"]),
        node("Concat", ["nobody", "voice0", "voice1", "voice2", "several"], ["classes"], axis=1),
        node("Transpose", ["classes"], ["y"], perm=[0, 2, 1]),
    ]
    save(
        file,
        nodes,
        ["N", 1, "T"],
        ["N", "F", 7],
        constants,
        {
            "window_size": 10 * RATE,
            "receptive_field_size": 991,
            "receptive_field_shift": shift,
            "num_speakers": 3,
            "powerset_max_classes": 2,
            "num_classes": 7,
        },
    )


models = pathlib.Path(sys.argv[1])
make_embedding(models / "3dspeaker-eres2net-onnx/speaker_embedding.onnx")
make_segmentation(models / "sherpa-onnx-pyannote-segmentation-3.0/segmentation.onnx")
