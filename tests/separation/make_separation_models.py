#!/usr/bin/env python3
"""make_separation_models.py MODELS_FOLDER [center|all] [WORK]

Lays both separation models into a models folder, complete, tiny and of the true shapes. The voices are what both
channels share ("center"), as in most films, or everything ("all"). WORK makes each window that much slower.
"""
import os
import sys

import numpy as np
import onnx
from onnx import TensorProto, helper, numpy_helper

folder = sys.argv[1]
voices = sys.argv[2] if len(sys.argv) > 2 else "center"
work = int(sys.argv[3]) if len(sys.argv) > 3 else 0
VOICES = np.array([[0.5, 0.5], [0.5, 0.5]] if voices == "center" else [[1, 0], [0, 1]], np.float32)
REST = np.eye(2, dtype=np.float32) - VOICES


def write(name, window, sources, output):
    mixes = np.concatenate(sources)
    nodes = [
        helper.make_node("MatMul", ["mixes", "sound"], ["mixed"]),
        helper.make_node("Reshape", ["mixed", "shape"], [output]),
    ]
    constants = {"mixes": mixes, "shape": np.array([1, len(sources), 2, window])}
    if work:
        # Long filters whose result counts nothing.
        busy = [f"busy{step}" for step in range(work)]
        nodes[:0] = [helper.make_node("Conv", [before, "filter"], [after], pads=[500, 500])
                     for before, after in zip(["sound", *busy], busy)]
        nodes[-2:] = [
            helper.make_node("Mul", [busy[-1], "nothing"], ["silence"]),
            helper.make_node("Add", ["sound", "silence"], ["heard"]),
            helper.make_node("MatMul", ["mixes", "heard"], ["mixed"]),
            nodes[-1],
        ]
        constants |= {"filter": np.full((2, 2, 1001), 1e-3, np.float32), "nothing": np.float32(0)}
    graph = helper.make_graph(
        nodes, "separation",
        [helper.make_tensor_value_info("sound", TensorProto.FLOAT, [1, 2, window])],
        [helper.make_tensor_value_info(output, TensorProto.FLOAT, [1, len(sources), 2, window])],
        [numpy_helper.from_array(np.asarray(value), key) for key, value in constants.items()])
    os.makedirs(os.path.dirname(f"{folder}/{name}"), exist_ok=True)
    onnx.save(helper.make_model(graph, opset_imports=[helper.make_opsetid("", 15)], ir_version=8),
              f"{folder}/{name}")


write("roformer_models_4s/melband_roformer_vocals_int8_4s.onnx", 176400, [VOICES], "sources")
write("demucs_models/htdemucs.onnx", 343980, [REST / 2, REST / 4, REST / 4, VOICES], "stems")
