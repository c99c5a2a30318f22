// cuda_program MODEL: opens it on the card and prints the log's lines, then "session" or the error.
#include "base/log.h"
#include "models/onnx_util.h"

int main(int, char** arguments)
{
    LogCapture log;
    auto session = create_cuda_session(arguments[1], 1, "Test");
    for (const std::string& line : log.lines())
        fmt::print("{}\n", line);
    fmt::print("{}\n", session ? "session" : session.error());
}
