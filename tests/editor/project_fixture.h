// A project that was translated, with commands that act as a page's.
#pragma once

#include <algorithm>

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/json.h"
#include "base/text.h"
#include "projects/empty_store.h"
#include "projects/project.h"

struct EditedFilm : EmptyStore {
    std::string id;
    fs::path folder;

    explicit EditedFilm(Json record = Json::object())
    {
        record.update({{"name", "film"}, {"original_lang", "en"}, {"target_language", "es"}});
        id = create_project_files(record)->at("id");
        folder = *project_dir_by_id(id);
        for (const char* name : {"srt", "voice/clips"})
            fs::create_directories(folder / name);
    }

    void write(const char* file, std::string_view text) const { REQUIRE(write_file(folder / file, text)); }
    std::string read(const char* file) const { return read_file(folder / file).value_or("(none)"); }
    Json read_json(const char* file) const { return read_json_file(folder / file).value_or(Json()); }
};

// "0-2 Hello|2-4 World": cues by their seconds.
inline std::string srt(std::string_view lines)
{
    std::string text;
    int number = 0;
    for (std::string_view line : split(lines, '|')) {
        std::size_t dash = line.find('-'), blank = line.find(' ');
        text +=
            fmt::format("{}\n00:00:{:0>2},000 --> 00:00:{:0>2},000\n{}\n\n", ++number, line.substr(0, dash),
                        line.substr(dash + 1, blank - dash - 1), line.substr(blank + 1));
    }
    return text;
}
