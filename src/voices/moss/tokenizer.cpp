/*
 * Loads a SentencePiece model from a file and turns text into its token ids. The file is read
 * whole and parsed from memory, so a failed read and a failed parse both come out as one error
 * text with the path.
 */
#include "voices/moss/tokenizer.h"

#include <sentencepiece_processor.h>

#include "base/files.h"
#include "base/log.h"

Result<NativeTokenizer> load_native_tokenizer(const fs::path& file)
{
    auto failed = [&](std::string_view reason) {
        return failure("Failed to load SentencePiece model from {}: {}", file.string(), reason);
    };
    Result<std::string> bytes = read_file(file);
    if (!bytes)
        return failed(bytes.error());
    auto model = std::make_shared<sentencepiece::SentencePieceProcessor>();
    try { // some damage makes the library throw
        if (auto status = model->LoadFromSerializedProto(*bytes); !status.ok())
            return failed(status.ToString());
    } catch (const std::exception& error) {
        return failed(error.what());
    }
    log_info("lumastra_lib::services::tts_native::tokenizer", "[TtsShared] Loaded from {}, vocab_size={}",
             file.string(), model->GetPieceSize());
    // From here on the processor can be reached only as const, so all loading must be done before
    // this.
    return NativeTokenizer{std::move(model)};
}

Result<std::vector<std::uint32_t>> sentencepiece_encode(const NativeTokenizer& tokenizer,
                                                        std::string_view text)
{
    std::vector<int> ids;
    if (auto status = tokenizer.model->Encode(text, &ids); !status.ok())
        return failure("SentencePiece encode_to_ids failed: {}", status.ToString());
    // The library gives signed ids; the range constructor converts each one to unsigned.
    return std::vector<std::uint32_t>(ids.begin(), ids.end());
}
