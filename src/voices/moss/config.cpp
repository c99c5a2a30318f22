#include "voices/moss/config.h"

#include <map>

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "voices/model_json.h"
#include "voices/moss/frame.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_native::config";

struct ManifestModelFiles {
    std::string tts_meta, codec_meta, tokenizer_model;
};

struct ManifestTtsConfig {
    TtsMetaModelConfig repeated; // must be whole; the values that count are those of the TTS meta file
};

struct ManifestGenerationDefaults {
    std::uint64_t max_new_frames = 0;
    bool do_sample = true;
    std::optional<std::string> sample_mode;
    float audio_temperature = 0.8f;
    std::uint64_t audio_top_k = 25;
    float audio_top_p = 0.95f;
    float audio_repetition_penalty = 1.2f;
};

struct BuiltinVoice {
    std::string voice;
    std::optional<std::string> display_name, group;
    std::vector<std::vector<std::int32_t>> prompt_audio_codes;
};

struct ManifestJson {
    ManifestModelFiles model_files;
    ManifestTtsConfig tts_config;
    PromptTemplates prompt_templates;
    ManifestGenerationDefaults generation_defaults;
    std::vector<BuiltinVoice> builtin_voices;
};

using ComponentFiles = std::map<std::string, std::string>;

// Lists of tensor names. They must be well formed, but the graphs are called by names that are fixed.
struct TtsMetaOnnx {};
struct CodecOnnx {};

struct TtsMetaJson {
    TtsMetaModelConfig model_config;
    TtsMetaOnnx onnx;
    ComponentFiles files;
};

struct CodecMetaJson {
    CodecConfig codec_config;
    CodecOnnx onnx;
    ComponentFiles files;
};

}

// Overloads for types of a header are found only outside the unnamed namespace.

static Result<> read_node(const JsonNode& node, PromptTemplates& out)
{
    return read_record(
        node, required("user_prompt_prefix_token_ids", out.user_prompt_prefix_token_ids),
        required("user_prompt_after_reference_token_ids", out.user_prompt_after_reference_token_ids),
        required("assistant_prompt_prefix_token_ids", out.assistant_prompt_prefix_token_ids));
}

static Result<> read_node(const JsonNode& node, TtsMetaModelConfig& out)
{
    return read_record(node, required("n_vq", out.n_vq), required("row_width", out.row_width),
                       required("hidden_size", out.hidden_size), required("global_layers", out.global_layers),
                       required("global_heads", out.global_heads), required("head_dim", out.head_dim),
                       required("local_layers", out.local_layers), required("local_heads", out.local_heads),
                       required("local_head_dim", out.local_head_dim), required("vocab_size", out.vocab_size),
                       required("audio_codebook_sizes", out.audio_codebook_sizes),
                       required("audio_pad_token_id", out.audio_pad_token_id),
                       required("pad_token_id", out.pad_token_id),
                       required("im_start_token_id", out.im_start_token_id),
                       required("im_end_token_id", out.im_end_token_id),
                       required("audio_start_token_id", out.audio_start_token_id),
                       required("audio_end_token_id", out.audio_end_token_id),
                       required("audio_user_slot_token_id", out.audio_user_slot_token_id),
                       required("audio_assistant_slot_token_id", out.audio_assistant_slot_token_id));
}

static Result<> read_node(const JsonNode& node, CodecConfig& out)
{
    return read_record(node, required("sample_rate", out.sample_rate), required("channels", out.channels),
                       required("downsample_rate", out.downsample_rate),
                       required("num_quantizers", out.num_quantizers));
}

namespace {

Result<> read_node(const JsonNode& node, ManifestModelFiles& out)
{
    return read_record(node, required("tts_meta", out.tts_meta), required("codec_meta", out.codec_meta),
                       required("tokenizer_model", out.tokenizer_model));
}

Result<> read_node(const JsonNode& node, ManifestTtsConfig& out)
{
    TtsMetaModelConfig& model = out.repeated;
    return read_record(
        node, required("n_vq", model.n_vq), required("audio_pad_token_id", model.audio_pad_token_id),
        required("pad_token_id", model.pad_token_id), required("im_start_token_id", model.im_start_token_id),
        required("im_end_token_id", model.im_end_token_id),
        required("audio_start_token_id", model.audio_start_token_id),
        required("audio_end_token_id", model.audio_end_token_id),
        required("audio_user_slot_token_id", model.audio_user_slot_token_id),
        required("audio_assistant_slot_token_id", model.audio_assistant_slot_token_id),
        required("audio_codebook_sizes", model.audio_codebook_sizes),
        required("vocab_size", model.vocab_size));
}

Result<> read_node(const JsonNode& node, ManifestGenerationDefaults& out)
{
    return read_record(node, required("max_new_frames", out.max_new_frames),
                       optional("do_sample", out.do_sample), optional("sample_mode", out.sample_mode),
                       optional("audio_temperature", out.audio_temperature),
                       optional("audio_top_k", out.audio_top_k), optional("audio_top_p", out.audio_top_p),
                       optional("audio_repetition_penalty", out.audio_repetition_penalty));
}

Result<> read_node(const JsonNode& node, BuiltinVoice& out)
{
    return read_record(node, required("voice", out.voice), optional("display_name", out.display_name),
                       optional("group", out.group), required("prompt_audio_codes", out.prompt_audio_codes));
}

Result<> read_node(const JsonNode& node, ManifestJson& out)
{
    return read_record(node, required("model_files", out.model_files), required("tts_config", out.tts_config),
                       required("prompt_templates", out.prompt_templates),
                       required("generation_defaults", out.generation_defaults),
                       optional("builtin_voices", out.builtin_voices));
}

Result<> read_node(const JsonNode& node, TtsMetaOnnx&)
{
    std::vector<std::string> names;
    return read_record(node, required("prefill_output_names", names), required("decode_input_names", names),
                       required("decode_output_names", names), optional("local_cached_input_names", names),
                       optional("local_cached_output_names", names),
                       optional("local_fixed_sampled_frame_input_names", names),
                       optional("local_fixed_sampled_frame_output_names", names));
}

Result<> read_node(const JsonNode& node, CodecOnnx&)
{
    std::vector<std::string> names;
    return read_record(node, required("encode_input_names", names), required("encode_output_names", names),
                       required("decode_input_names", names), required("decode_output_names", names),
                       required("decode_step_input_names", names),
                       required("decode_step_output_names", names));
}

Result<> read_node(const JsonNode& node, TtsMetaJson& out)
{
    return read_record(node, required("model_config", out.model_config), required("onnx", out.onnx),
                       required("files", out.files));
}

Result<> read_node(const JsonNode& node, CodecMetaJson& out)
{
    return read_record(node, required("codec_config", out.codec_config), required("onnx", out.onnx),
                       required("files", out.files));
}

// `what` as in "Failed to parse manifest: ...".
template <class T>
Result<T> read_model_file(const fs::path& file, std::string_view what)
{
    Result<std::string> text = read_file(file);
    if (text && !is_valid_utf8(*text))
        text = failure("the file is not valid UTF-8");
    if (!text)
        return failure("Failed to read {}: {}: {}", what, file.string(), text.error());
    Result<T> value = read_model_json<T>(*text);
    if (!value)
        return failure("Failed to parse {}: {}", what, value.error());
    return value;
}

Result<fs::path> codec_meta_path(const fs::path& model_dir, const std::string& entry)
{
    fs::path folder = (model_dir / entry).parent_path();
    if (folder.empty())
        return failure("Invalid codec_meta path");
    fs::path name = fs::path(entry).filename();
    if (name.empty() || name == "." || name == "..")
        return failure("Invalid codec_meta filename");
    return folder / name;
}

// The files of one meta file, resolved against their folder.
struct Components {
    const char* meta_file;
    const ComponentFiles& files;
    const fs::path& folder;

    std::optional<fs::path> find(const char* name) const
    {
        auto found = files.find(name);
        return found == files.end() ? std::optional<fs::path>() : folder / found->second;
    }
    Result<fs::path> require(const char* name) const
    {
        std::optional<fs::path> path = find(name);
        if (!path)
            return failure("Missing {} in {}.files", name, meta_file);
        return *path;
    }
};

// Rows, frames and caches are indexed by these values.
Result<> check_limits(const TtsMetaModelConfig& model, const CodecConfig& codec)
{
    if (model.n_vq < 1 || model.n_vq > MOST_CODEBOOKS)
        return failure("n_vq is {}, not from 1 to {}", model.n_vq, MOST_CODEBOOKS);
    if (model.row_width <= model.n_vq)
        return failure("row_width {} does not fit {} codebooks", model.row_width, model.n_vq);
    if (model.global_layers < GLOBAL_LAYERS)
        return failure("global_layers is {}, not at least {}", model.global_layers, GLOBAL_LAYERS);
    if (model.audio_codebook_sizes.empty() || model.audio_codebook_sizes.front() == 0)
        return failure("audio_codebook_sizes names no size");
    if (codec.sample_rate == 0)
        return failure("sample_rate is 0");
    return {};
}

}

Result<NativeConfig> load_native_config(const fs::path& model_dir)
{
    auto manifest = TRY(read_model_file<ManifestJson>(model_dir / "browser_poc_manifest.json", "manifest"));
    auto tts_meta = TRY(read_model_file<TtsMetaJson>(model_dir / manifest.model_files.tts_meta, "tts_meta"));
    const fs::path codec_meta_file = TRY(codec_meta_path(model_dir, manifest.model_files.codec_meta));
    auto codec_meta = TRY(read_model_file<CodecMetaJson>(codec_meta_file, "codec_meta"));

    NativeConfig config;
    config.model_dir = model_dir;
    config.codec_dir = codec_meta_file.parent_path();
    config.tokenizer_path = model_dir / manifest.model_files.tokenizer_model;

    const Components speech{"tts_meta", tts_meta.files, config.model_dir};
    config.prefill_path = TRY(speech.require("prefill"));
    config.decode_step_path = TRY(speech.require("decode_step"));
    config.local_decoder_path = speech.find("local_decoder");
    config.local_cached_step_path = speech.find("local_cached_step");
    config.local_fixed_sampled_frame_path = speech.find("local_fixed_sampled_frame");
    const Components codec{"codec_meta", codec_meta.files, config.codec_dir};
    config.codec_encode_path = TRY(codec.require("encode"));
    config.codec_decode_full_path = TRY(codec.require("decode_full"));
    TRY(codec.require("decode_step")); // it belongs to every codec, but speech is decoded as a whole

    if (Result<> fits = check_limits(tts_meta.model_config, codec_meta.codec_config); !fits)
        return failure("This model cannot be used: {}", fits.error());
    config.model = std::move(tts_meta.model_config);
    config.codec_config = codec_meta.codec_config;
    config.prompt_templates = std::move(manifest.prompt_templates);

    const ManifestGenerationDefaults& defaults = manifest.generation_defaults;
    config.max_new_frames = defaults.max_new_frames;
    config.do_sample = defaults.do_sample;
    config.audio_temperature = defaults.audio_temperature;
    config.audio_top_k = defaults.audio_top_k;
    config.audio_top_p = defaults.audio_top_p;
    config.audio_repetition_penalty = defaults.audio_repetition_penalty;
    log_info(LOG, "[TtsNative] Forcing sample_mode=Full (overriding manifest value {})",
             json_text(Json(defaults.sample_mode.value_or(""))));
    log_info(LOG,
             "[TtsNative] Loaded: n_vq={}, vocab_size={}, max_new_frames={}, sample_mode=Full, model_dir={}",
             config.model.n_vq, config.model.vocab_size, config.max_new_frames, model_dir.string());
    return config;
}
