#include "base/jobs.h"

#include <doctest/doctest.h>

TEST_CASE("A job is known from its start to its end, and cancelled by its kind and key")
{
    CHECK_FALSE(any_job_at_work());
    std::stop_source program;
    {
        Job download("download", "7"), tool("tool", "7", program.get_token());
        CHECK(any_job_at_work());
        CHECK_FALSE(cancel_job("download", "8"));
        CHECK(cancel_job("download", "7"));
        CHECK_FALSE(cancel_job("download", "7")); // it has been told
        CHECK(download.stop().stop_requested());
        CHECK_FALSE(tool.stop().stop_requested());
        program.request_stop();
        CHECK(tool.stop().stop_requested());
    }
    CHECK_FALSE(any_job_at_work());
    CHECK_FALSE(cancel_job("download", "7"));
}
