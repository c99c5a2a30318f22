#include "app/single_instance.h"

#include <future>

#include <doctest/doctest.h>

#include "support/temporary_folder.h"

TEST_CASE("A second start hands its arguments to the first; another folder has a program of its own")
{
    TemporaryFolder folder, other;
    auto first = SingleInstance::claim(folder.path(), {"lumastra"}).value();
    REQUIRE(first);
    CHECK(SingleInstance::claim(other.path(), {"lumastra"}).value());

    std::promise<std::vector<std::string>> handed_over;
    bool works = true;
    first->listen([&](const std::vector<std::string>& arguments) {
        if (works)
            handed_over.set_value(arguments);
        return works;
    });
    std::vector<std::string> arguments{"lumastra", "lumastra://editor/ä"};
    CHECK(!SingleInstance::claim(folder.path(), arguments).value());
    CHECK(handed_over.get_future().get() == arguments);
    works = false;
    CHECK(!SingleInstance::claim(folder.path(), arguments)); // its window hangs

    first->stop_listening();
    auto next = std::async([&] { return SingleInstance::claim(folder.path(), {"lumastra"}); });
    CHECK(next.wait_for(std::chrono::milliseconds(120)) == std::future_status::timeout);
    first.reset();
    CHECK(next.get().value());
}
