#include "voices/qwen3/config.h"

#include <optional>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "voices/model_json.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_qwen3::config";

struct ConfigJson {
    Qwen3Config tokens; // only the ids of its text tokens are read
    std::optional<Qwen3TalkerConfig> talker;
};

struct CodePredictorJson {
    std::uint64_t& vocab_size;
};

struct SubModelJson {
    std::string filename;
};

struct ManifestJson {
    std::map<std::string, SubModelJson> sub_models;
};

Result<> read_node(const JsonNode& node, CodePredictorJson& out)
{
    return read_record(node, nullable("vocab_size", out.vocab_size));
}

Result<> read_node(const JsonNode& node, SubModelJson& out)
{
    return read_record(node, required("filename", out.filename));
}

Result<> read_node(const JsonNode& node, ManifestJson& out)
{
    return read_record(node, required("sub_models", out.sub_models));
}

}

// An overload for a type of a header is found only outside the unnamed namespace.
static Result<> read_node(const JsonNode& node, Qwen3TalkerConfig& out)
{
    CodePredictorJson code_predictor{out.code_predictor_vocab_size};
    return read_record(
        node, nullable("hidden_size", out.hidden_size), nullable("num_hidden_layers", out.num_hidden_layers),
        nullable("num_attention_heads", out.num_attention_heads),
        nullable("num_key_value_heads", out.num_key_value_heads), nullable("head_dim", out.head_dim),
        nullable("vocab_size", out.vocab_size), nullable("text_vocab_size", out.text_vocab_size),
        nullable("num_code_groups", out.num_code_groups), nullable("codec_bos_id", out.codec_bos_id),
        nullable("codec_eos_token_id", out.codec_eos_token_id), nullable("codec_pad_id", out.codec_pad_id),
        nullable("codec_think_id", out.codec_think_id), nullable("codec_nothink_id", out.codec_nothink_id),
        nullable("codec_think_bos_id", out.codec_think_bos_id),
        nullable("codec_think_eos_id", out.codec_think_eos_id),
        nullable("codec_language_id", out.codec_language_id),
        nullable("code_predictor_config", code_predictor));
}

namespace {

Result<> read_node(const JsonNode& node, ConfigJson& out)
{
    Qwen3Config& tokens = out.tokens;
    return read_record(node, nullable("tts_bos_token_id", tokens.tts_bos_token_id),
                       nullable("tts_eos_token_id", tokens.tts_eos_token_id),
                       nullable("tts_pad_token_id", tokens.tts_pad_token_id),
                       nullable("im_start_token_id", tokens.im_start_token_id),
                       nullable("im_end_token_id", tokens.im_end_token_id),
                       nullable("assistant_token_id", tokens.assistant_token_id),
                       optional("talker_config", out.talker));
}

template <class T>
Result<T> read_model_file(const fs::path& file)
{
    const std::string name = file.filename().string();
    Result<std::string> text = read_file(file);
    if (!text)
        return failure("Failed to read {}: {}", name, text.error());
    Result<T> value = read_model_json<T>(*text);
    if (!value)
        return failure("Failed to parse {}: {}", name, value.error());
    return value;
}

Result<fs::path> find_precision_dir(const fs::path& model_dir)
{
    for (const char* name : {"cpu_int4", "cpu_fp16", "cpu_fp32"})
        if (path_exists(model_dir / name)) {
            log_info(LOG, "[TtsShared] Using precision: {}", name);
            return model_dir / name;
        }
    return failure("No precision directory found in {}. Expected cpu_fp16/, cpu_int4/, or cpu_fp32/",
                   model_dir.string());
}

struct SubModel {
    const char* name;
    fs::path Qwen3Config::*path;
};
constexpr SubModel SUB_MODELS[] = {
    {"text_embed", &Qwen3Config::text_embed_path},
    {"talker_cache", &Qwen3Config::talker_cache_path},
    {"code_predictor", &Qwen3Config::code_predictor_path},
    {"speaker_encoder", &Qwen3Config::speaker_encoder_path},
    {"tok_encoder", &Qwen3Config::tok_encoder_path},
    {"tok_decoder", &Qwen3Config::tok_decoder_path},
};

Result<> find_sub_models(Qwen3Config& config)
{
    const auto manifest = TRY(read_model_file<ManifestJson>(config.precision_dir / "manifest.json"));
    for (const auto& [name, path] : SUB_MODELS) {
        auto found = manifest.sub_models.find(name);
        if (found == manifest.sub_models.end())
            return failure("manifest.json missing sub_model: {}", name);
        config.*path = config.precision_dir / found->second.filename;
    }
    for (const SubModel& model : SUB_MODELS)
        if (const fs::path& file = config.*model.path; !path_exists(file))
            return coded_failure("ERR_FILE_NOT_FOUND", "ONNX file not found: {}", file.string());
    return {};
}

Result<> find_other_files(Qwen3Config& config)
{
    config.vocab_path = config.model_dir / "vocab.json";
    config.merges_path = config.model_dir / "merges.txt";
    config.tokenizer_config_path = config.model_dir / "tokenizer_config.json";
    config.embeddings_dir = config.model_dir / "embeddings";
    for (const fs::path& file : {config.vocab_path, config.merges_path})
        if (!path_exists(file))
            return failure("Tokenizer {} not found: {}", file.filename().string(), file.string());
    if (!path_exists(config.tokenizer_config_path))
        return coded_failure("ERR_FILE_NOT_FOUND", "Tokenizer tokenizer_config.json not found: {}",
                             config.tokenizer_config_path.string());
    if (!path_exists(config.embeddings_dir))
        return coded_failure("ERR_FILE_NOT_FOUND", "Embeddings directory not found: {}",
                             config.embeddings_dir.string());
    return {};
}

}

Result<Qwen3Config> load_qwen3_config(const fs::path& model_dir)
{
    const fs::path precision_dir = TRY(find_precision_dir(model_dir));
    auto json = TRY(read_model_file<ConfigJson>(model_dir / "config.json"));
    if (!json.talker)
        return failure("config.json missing talker_config");
    Qwen3Config config = std::move(json.tokens);
    config.talker = *std::move(json.talker);
    config.model_dir = model_dir;
    config.precision_dir = precision_dir;
    TRY(find_sub_models(config));
    TRY(find_other_files(config));
    return config;
}
