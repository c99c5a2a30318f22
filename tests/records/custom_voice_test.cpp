#include "records/custom_voice.h"

#include <doctest/doctest.h>

#include "base/files.h"
#include "projects/empty_store.h"
#include "support/media_files.h"

namespace {

struct VoiceLibrary : EmptyStore {
    fs::path folder = home / "lumastra/assets/custom_samples";
    std::string recording = home / "Take.WAV";
    VoiceLibrary() { make_media(recording, "-f lavfi -i sine=440:d=0.1"); }
    int files() const { return static_cast<int>(std::distance(fs::directory_iterator(folder), {})); }
};

}

TEST_CASE("Names of voices")
{
    for (auto [typed, name] : {std::pair{"  My Voice!! ", "my_voice"},
                               {"Voice--Test", "voice--test"},
                               {"a _ b", "a_b"},
                               {"_x", "x"},
                               {"音色 一号", "音色_一号"},
                               {"Unnamed", "unnamed"}})
        CHECK(voice_folder_name(typed) == name);
    CHECK_FALSE(voice_folder_name("..!"));
}

TEST_CASE("A voice from its creation to its end")
{
    VoiceLibrary library;
    CHECK(read_custom_voices() == Json::object());
    REQUIRE(create_custom_voice("My Voice", "en", library.recording, {}));
    CHECK(create_custom_voice("my_voice", "en", library.recording, {})
              .error()
              .starts_with("[ERR_ALREADY_EXISTS]"));
    REQUIRE(create_custom_voice("my voice", "de", library.recording, 0));
    CHECK(read_custom_voices() == Json{{"en", {{"my_voice", 1}}}, {"de", {{"my_voice", 0}}}});
    CHECK(*read_file(custom_voice_audio("en", "my_voice").value()) == *read_file(library.recording));

    CHECK(toggle_custom_voice("de", "my_voice").value().enabled == 1);
    CHECK(toggle_custom_voice("de", "nobody").error().starts_with("[ERR_VOICE_NOT_FOUND]"));
    for (const char* name : {"", ".", "..", "../en"}) {
        CAPTURE(name);
        CHECK(delete_custom_voice("en", name).error().starts_with("[ERR_INVALID_PARAMETER]"));
        CHECK(custom_voice_audio("en", name).error().starts_with("[ERR_INVALID_PARAMETER]"));
    }
    CHECK(delete_custom_voice("en", "my_voice"));
    CHECK(delete_custom_voice("en", "my_voice"));
    CHECK(read_custom_voices() == Json{{"en", Json::object()}, {"de", {{"my_voice", 1}}}});
    CHECK(custom_voice_audio("en", "my_voice").error().starts_with("[ERR_VOICE_NOT_FOUND]"));
}

TEST_CASE("What cannot become a voice leaves no trace")
{
    VoiceLibrary library;
    std::string other = library.home / "voice.ogg";
    REQUIRE(write_file(other, ""));
    std::string text = library.home / "text.mp3", picture = library.home / "picture.m4a";
    REQUIRE(write_file(text, "no sound"));
    make_media(picture, "-f lavfi -i color=s=32x32:d=0.1 -f mp4");
    std::string empty = make_media(library.home / "empty.wav", "-f lavfi -i sine=440 -t 0");
    std::string muted = make_media(library.home / "muted.wav", "-f lavfi -i sine=440:d=3 -af volume=0.001");
    struct Case {
        std::string name, language, file;
        int enabled;
        const char* code;
    };
    for (const Case& voice :
         {Case{"  ", "xx", "", 2, "ERR_NAME_EMPTY"},
          Case{std::string(129, 'a'), "en", library.recording, 1, "ERR_NAME_TOO_LONG"},
          Case{"a", "zh-tw", library.recording, 1, "ERR_LANGUAGE_UNSUPPORTED"},
          Case{"a", "en", "", 1, "ERR_FILE_EMPTY"}, Case{"a", "en", library.recording, 2, "ERR_NAME_INVALID"},
          Case{"a", "en", library.home.path(), 1, "ERR_VOICE_NOT_FOUND"},
          Case{"a", "en", other, 1, "ERR_FILE_TYPE_UNSUPPORTED"}, Case{"a", "en", text, 1, "ERR_NO_AUDIO"},
          Case{"a", "en", picture, 1, "ERR_NO_AUDIO"}, Case{"a", "en", empty, 1, "ERR_NO_AUDIO"},
          Case{"a", "en", muted, 1, "ERR_NO_AUDIO"},
          Case{"!!", "en", library.recording, 1, "ERR_NAME_INVALID"}}) {
        CAPTURE(voice.code);
        Result<CustomVoice> made = create_custom_voice(voice.name, voice.language, voice.file, voice.enabled);
        CHECK(made.error().starts_with(fmt::format("[{}] ", voice.code)));
    }
    CHECK_FALSE(fs::exists(library.folder));
}

TEST_CASE("A list of voices that cannot be used is never lost")
{
    VoiceLibrary library;
    fs::create_directories(library.folder);
    REQUIRE(write_file(library.folder / "samples.json", "[1]"));
    CHECK(create_custom_voice("a", "en", library.recording, {}).error().starts_with("[ERR_SERVER_ERROR]"));
    CHECK(*read_file(library.folder / "samples.json") == "[1]");

    REQUIRE(write_file(library.folder / "samples.json", "{damaged"));
    CHECK(create_custom_voice("a", "en", library.recording, {}));
    CHECK(library.files() == 3); // the new list, the damaged one under another name, the new voice
}
