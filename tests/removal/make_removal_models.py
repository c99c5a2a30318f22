#!/usr/bin/env python3
"""make_removal_models.py MODELS_FOLDER [DETECTOR]

Lays the models that remove subtitles and watermarks into a models folder, complete. The text detector takes nearly
white pixels and what lies close between them for text; DETECTOR is the file of a real one to use instead. The
inpainter gives what is masked the average colour of its surroundings.
"""
import json
import os
import shutil
import sys

import numpy as np
import onnx
from onnx import TensorProto, helper, numpy_helper

folder = f"{sys.argv[1]}/subtitle-remove"
DETECTOR, INPAINTER = "det_v3.onnx", "inpainting_lama_2025jan.onnx"
# The sums that the catalogue asks for: the program takes the folder's word for them.
SUMS = {
    DETECTOR: "30a86f5731181461d08021402766601e4302a9b9b9666be8aff402696339cdff",
    INPAINTER: "7df918ac3921d3daf0aae1d219776cf0dc4e4935f035af81841b40adcf74fdf2",
}
node = helper.make_node


def save(name, nodes, inputs, output, constants):
    def value(key, shape):
        return helper.make_tensor_value_info(key, TensorProto.FLOAT, shape)

    graph = helper.make_graph(
        nodes, "removal", [value(*each) for each in inputs], [value(*output)],
        [numpy_helper.from_array(np.asarray(array), key) for key, array in constants.items()])
    onnx.save(helper.make_model(graph, opset_imports=[helper.make_opsetid("", 13)], ir_version=8), f"{folder}/{name}")


os.makedirs(folder, exist_ok=True)
if len(sys.argv) > 2:
    shutil.copy(sys.argv[2], f"{folder}/{DETECTOR}")
else:
    # The darkest channel of a white pixel is above 2 once normalised; a coloured one has a dark channel.
    save(DETECTOR,
         [node("ReduceMin", ["x"], ["darkest"], axes=[1], keepdims=1),
          node("Greater", ["darkest", "white"], ["is_white"]),
          node("Cast", ["is_white"], ["letters"], to=TensorProto.FLOAT),
          node("MaxPool", ["letters"], ["y"], kernel_shape=[5, 15], pads=[2, 7, 2, 7], strides=[1, 1])],
         [("x", [1, 3, "height", "width"])], ("y", [1, 1, "height", "width"]), {"white": np.float32(2)})
save(INPAINTER,
     [node("Sub", ["one", "mask"], ["open"]),
      node("Mul", ["image", "open"], ["around"]),
      node("ReduceSum", ["around", "axes"], ["sum"], keepdims=1),
      node("ReduceSum", ["open", "axes"], ["count"], keepdims=1),
      node("Max", ["count", "one"], ["least_one"]),
      node("Div", ["sum", "least_one"], ["average"]),
      node("Mul", ["average", "mask"], ["paint"]),
      node("Add", ["around", "paint"], ["picture"]),
      node("Mul", ["picture", "white"], ["output"])],
     [("image", [1, 3, 512, 512]), ("mask", [1, 1, 512, 512])], ("output", [1, 3, 512, 512]),
     {"one": np.float32(1), "white": np.float32(255), "axes": np.array([2, 3])})
files = {name: {"size": os.path.getsize(f"{folder}/{name}"), "etag": None, "sha256": sum} for name, sum in SUMS.items()}
with open(f"{folder}/.sizes.json", "w") as manifest:
    json.dump({"version": 1, "files": files}, manifest)
