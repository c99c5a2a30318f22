#include <cstdlib>

#include "media/frames.h"
#include "pipeline/steps/steps.h"
#include "run_fixture.h"
#include "settings/config.h"
#include "speech/fixtures.h"

TEST_CASE("A film loses its burned-in subtitles before new ones are made")
{
    ::setenv("LUMASTRA_MODEL_HUB_URL", "http://127.0.0.1:9", 1);
    ::setenv("LUMASTRA_MODEL_HUB_MIRROR_URL", "http://127.0.0.1:9", 1);
    RunFixture film(Json{{"project_type", 1}});
    ffmpeg({"-f", "lavfi", "-i", "color=blue:s=640x360:r=10:d=2,drawbox=200:300:240:24:white:fill",
            film.folder / "video/talk.mp4"});
    const fs::path cleaned = film.folder / "video/cleaned.mp4", models = app_data_dir() / "models";
    auto remove = [&](std::stop_token stop = {}) {
        StepContext context = film.context("subtitle_remove", stop);
        context.film = probe_media(context.video).value();
        return run_subtitle_remove_step(context);
    };

    fs::remove_all(models / "subtitle-remove");
    CHECK(remove().error() == "[ERR_MODEL_DOWNLOAD] Subtitle removal model download failed");
    make_model("removal/make_removal_models.py", {models});

    std::stop_source stop;
    stop.request_stop();
    CHECK(remove(stop.get_token()).error().kind == ErrorKind::Cancelled);
    CHECK(!fs::exists(cleaned));

    Result<> removed = remove();
    REQUIRE_MESSAGE(removed.has_value(), removed.error());
    CHECK(probe_media(cleaned).value().duration == doctest::Approx(2));
    CHECK(film.events.back()["params"] == Json{"20", "20"});
}
