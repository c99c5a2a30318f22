"""Graphs of the tiny speech models that speak in tones."""
import numpy as np
import onnx
from onnx import TensorProto, helper, numpy_helper


class Graph:
    """Nodes in the order of their making; each call gives the name of its result."""

    def __init__(self):
        self.nodes, self.constants = [], []

    def constant(self, values, dtype=np.float32):
        self.constants.append(numpy_helper.from_array(np.asarray(values, dtype), f"c{len(self.constants)}"))
        return self.constants[-1].name

    def __getattr__(self, operator):
        def add(*inputs, to=None, **attributes):
            to = to or f"n{len(self.nodes)}"
            if "type" in attributes:
                attributes["to"] = attributes.pop("type")
            self.nodes.append(helper.make_node(operator, inputs, [to], **attributes))
            return to
        return add

    def hertz(self, sound, rate):
        """The pitch of a sound of the shape [1, channels, samples]: how often it changes its sign."""
        smooth = self.AveragePool(sound, kernel_shape=[rate // 500], strides=[rate // 3000], pads=[rate // 1000] * 2)
        signs = self.Sign(smooth)
        zero, one, two, last, end = (self.constant([number], np.int64) for number in (0, 1, 2, -1, 2**31))
        changes = self.Abs(self.Sub(self.Slice(signs, one, end, two), self.Slice(signs, zero, last, two)))
        waves = self.Div(self.ReduceMean(self.ReduceSum(changes, two), keepdims=0), self.constant(4))
        samples = self.Gather(self.Shape(sound), self.constant(2, np.int64), axis=0)
        return self.Div(self.Mul(waves, self.constant(rate)), self.Cast(samples, type=TensorProto.FLOAT))

    def work(self, value, layers, width):
        """Costs the time of real layers and changes nothing: what they add is zero."""
        if not width:
            return value
        row = self.Expand(self.ReduceSum(value, keepdims=0), self.constant([1, width], np.int64))
        for _ in range(layers):
            for _ in range(12):  # a layer holds 12 x width x width weights
                row = self.MatMul(row, self.constant(np.zeros((width, width))))
        return self.Add(value, self.ReduceSum(row, keepdims=0))

    def save(self, file, inputs, outputs):
        def infos(entries):
            return [helper.make_tensor_value_info(*entry) for entry in entries]
        graph = helper.make_graph(self.nodes, file.stem, infos(inputs), infos(outputs), self.constants)
        model = helper.make_model(graph, opset_imports=[helper.make_opsetid("", 13)], ir_version=8)
        onnx.checker.check_model(model)
        onnx.save(model, file)
