// Packs the front-end's files into one object file: pack_pages FOLDER OUTPUT.cpp [ADDRESS FILE]...
// FILE stands elsewhere and is served under ADDRESS.
// Beside the .cpp stands OUTPUT.bin with every file as a Brotli stream of its own.
#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <map>

#include <brotli/encode.h>

#include "base/encoding.h"
#include "base/files.h"
#include "base/json.h"

namespace {

constexpr int QUALITY = 9; // a third larger files than the best, in a hundredth of the time

std::string compressed(const std::string& bytes)
{
    std::size_t size = BrotliEncoderMaxCompressedSize(bytes.size());
    std::string packed(std::max<std::size_t>(size, 16), '\0');
    size = packed.size();
    if (!BrotliEncoderCompress(QUALITY, BROTLI_MAX_WINDOW_BITS, BROTLI_MODE_GENERIC, bytes.size(),
                               reinterpret_cast<const std::uint8_t*>(bytes.data()), &size,
                               reinterpret_cast<std::uint8_t*>(packed.data())))
        std::exit(1);
    packed.resize(size);
    return packed;
}

std::string script_hash(std::string_view script)
{
    return "'sha256-" + base64_encode(sha256(script)) + "'";
}

// What the policy must name so that a page's own inline scripts run.
std::string inline_script_hashes(std::string_view page)
{
    constexpr std::string_view OPENING = "<script>", CLOSING = "</script>";
    std::string hashes;
    for (std::size_t at = 0; (at = page.find(OPENING, at)) != page.npos;) {
        at += OPENING.size();
        std::size_t end = std::min(page.find(CLOSING, at), page.size());
        hashes += " " + script_hash(page.substr(at, end - at));
        at = end;
    }
    return hashes;
}

// All languages as one file, for who asks for "/i18n/translations.json".
std::string joined_texts(const fs::path& folder)
{
    Json languages = Json::object();
    for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
        Json texts = read_json_file(entry.path()).value();
        texts.erase("");
        languages[entry.path().stem()] = std::move(texts);
    }
    return json_text(languages);
}

}

int main(int count, char** arguments)
{
    if (count < 3 || count % 2 == 0)
        return 1;
    fs::path folder = arguments[1], source = arguments[2];
    fs::path packed = fs::path(source).replace_extension(".bin");

    std::map<std::string, std::string> files; // by address
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder))
        if (entry.is_regular_file())
            files["/" + entry.path().lexically_relative(folder).generic_string()] =
                read_file(entry.path()).value();
    for (int at = 3; at < count; at += 2)
        files[arguments[at]] = read_file(arguments[at + 1]).value();
    files["/i18n/translations.json"] = joined_texts(folder / "i18n");

    std::string rows, streams, script_hashes;
    for (const auto& [key, bytes] : files) {
        std::string stream = compressed(bytes);
        rows += fmt::format("    {{\"{}\", {}, {}, {}, \"{}\"}},\n", key, streams.size(), stream.size(),
                            bytes.size(), key.ends_with(".html") ? inline_script_hashes(bytes) : "");
        if (key.ends_with(".js"))
            script_hashes += " " + script_hash(bytes);
        streams += stream;
    }
    std::ofstream(packed) << streams;
    std::ofstream(source) << fmt::format(R"(#include "shell/packed_pages.h"

asm(".section .rodata\n.global packed_streams\npacked_streams:\n.incbin \"{}\"\n.previous\n");

const PackedPage ROWS[] = {{
{}}};
const std::span<const PackedPage> PACKED_PAGES(ROWS, {});
const std::string_view SCRIPT_HASHES = "{}";
)",
                                         packed.string(), rows.empty() ? "{}" : rows, files.size(),
                                         script_hashes);
}
