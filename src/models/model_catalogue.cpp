#include <algorithm>

#include <fmt/format.h>

#include "base/error_text.h"
#include "models/model_registry.h"

namespace {

// Files that the public hub has under the same names.
std::vector<ModelFile> from_hub(const std::string& repository, std::initializer_list<const char*> names)
{
    std::vector<ModelFile> files;
    for (const char* name : names)
        files.push_back({name, repository, name});
    return files;
}

std::vector<ModelFile> from_storage(std::initializer_list<const char*> names)
{
    return from_hub("", names);
}

ModelSpec whisper(const std::string& size)
{
    return {.id = "whisper-ggml-" + size,
            .folder = "models/whisper-ggml-" + size,
            .description = "Whisper " + size + " - speech recognition",
            .files = from_hub("ggerganov/whisper.cpp", {("ggml-" + size + ".bin").c_str()})};
}

constexpr auto MOSS_SPEECH_FILES = {
    "browser_poc_manifest.json",
    "tts_browser_onnx_meta.json",
    "tokenizer.model",
    "moss_tts_prefill.onnx",
    "moss_tts_decode_step.onnx",
    "moss_tts_local_decoder.onnx",
    "moss_tts_local_cached_step.onnx",
    "moss_tts_local_fixed_sampled_frame.onnx",
    "moss_tts_global_shared.data",
    "moss_tts_local_shared.data",
};

// No repository has all of them; they are the same weights in each.
std::vector<ModelFile> qwen3_files()
{
    const std::string makers = "Qwen/Qwen3-TTS-12Hz-0.6B-Base";
    std::vector<ModelFile> files = from_hub(makers, {"config.json", "tokenizer_config.json"});
    // Damaged, these would still be read, and the speech be gibberish.
    files.push_back({"vocab.json", makers, "vocab.json",
                     "ca10d7e9fb3ed18575dd1e277a2579c16d108e32f27439684afa0e10b1440910"});
    files.push_back({"merges.txt", makers, "merges.txt",
                     "599bab54075088774b1733fde865d5bd747cbcc7a547c5bc12610e874e26f5e3"});
    std::ranges::move(
        from_hub("onnx-community/Qwen3-TTS-12Hz-0.6B-Base",
                 {"cpu_int4/manifest.json", "cpu_int4/code_predictor.onnx", "cpu_int4/codec_embed.onnx",
                  "cpu_int4/residual_embed.onnx", "cpu_int4/speaker_encoder.onnx",
                  "cpu_int4/talker_cache.onnx", "cpu_int4/text_embed.onnx", "cpu_int4/tok_decoder.onnx",
                  "cpu_int4/tok_encoder.onnx"}),
        std::back_inserter(files));
    auto add_table = [&](const std::string& name) {
        files.push_back({name, "wavekat/Qwen3-TTS-0.6B-Base-ONNX", name});
    };
    add_table("embeddings/talker_codec_embedding.npy");
    for (int i = 0; i < 15; ++i)
        add_table(fmt::format("embeddings/cp_codec_embedding_{}.npy", i));
    return files;
}

std::vector<ModelSpec> make_catalogue()
{
    return {
        {.id = "sense-voice",
         .folder = "models/sherpa-onnx-sense-voice-zh-en-ja-ko-yue-2024-07-17",
         .description = "SenseVoice - speech and emotion recognition",
         .files = from_hub("csukuangfj/sherpa-onnx-sense-voice-zh-en-ja-ko-yue-2024-07-17",
                           {"model.int8.onnx", "tokens.txt"})},
        {.id = "silero-vad",
         .folder = "models/silero-vad",
         .description = "Silero VAD - finds where people speak",
         .files = {{"silero_vad.onnx", "onnx-community/silero-vad", "onnx/model.onnx"}}},
        whisper("base"),
        whisper("small"),
        whisper("large-v3-turbo"),
        {.id = "sherpa-onnx-pyannote-segmentation-3.0",
         .folder = "models/sherpa-onnx-pyannote-segmentation-3.0",
         .description = "Pyannote 3.0 - finds changes of speaker",
         .files = {{"segmentation.onnx", "csukuangfj/sherpa-onnx-pyannote-segmentation-3-0", "model.onnx"}}},
        {.id = "3dspeaker-eres2net-onnx",
         .folder = "models/3dspeaker-eres2net-onnx",
         .description = "ERes2Net - tells speakers apart",
         .files = {{"speaker_embedding.onnx", "csukuangfj/speaker-embedding-models",
                    "3dspeaker_speech_eres2net_base_sv_zh-cn_3dspeaker_16k.onnx"}}},
        {.id = "mel-band-roformer-vocals",
         .folder = "models/roformer_models_4s",
         .description = "Mel-Band RoFormer - separates voices from the background",
         .files = from_storage({"melband_roformer_vocals_int8_4s.onnx"})},
        {.id = "htdemucs",
         .folder = "models/demucs_models",
         .description = "HT Demucs - separates voices from the background",
         .files = from_storage({"htdemucs.onnx"})},
        {.id = "htdemucs-fp16",
         .folder = "models/demucs_models_fp16",
         .description = "HT Demucs, half precision - separates voices from the background",
         .files = from_storage({"htdemucs_fp16weights.onnx"})},
        {.id = "subtitle-remove",
         .folder = "models/subtitle-remove",
         .description = "PP-OCR and LaMa - find text in pictures and paint it over",
         .files = {{"det_v3.onnx", "deepghs/paddleocr", "det/ch_PP-OCRv4_det/model.onnx",
                    "30a86f5731181461d08021402766601e4302a9b9b9666be8aff402696339cdff"},
                   {"inpainting_lama_2025jan.onnx", "opencv/inpainting_lama", "inpainting_lama_2025jan.onnx",
                    "7df918ac3921d3daf0aae1d219776cf0dc4e4935f035af81841b40adcf74fdf2"}}},
        {.id = "MOSS-TTS-Nano-100M-ONNX",
         .folder = "models/MOSS-TTS-Nano-100M-ONNX",
         .description = "MOSS-TTS-Nano - speech synthesis",
         .files = from_hub("OpenMOSS-Team/MOSS-TTS-Nano-100M-ONNX", MOSS_SPEECH_FILES)},
        {.id = "MOSS-TTS-Nano-100M-ONNX-fp16",
         .folder = "models/MOSS-TTS-Nano-100M-ONNX-fp16",
         .description = "MOSS-TTS-Nano, half precision - speech synthesis",
         .files = from_storage(MOSS_SPEECH_FILES)},
        {.id = "MOSS-Audio-Tokenizer-Nano-ONNX",
         .folder = "models/MOSS-Audio-Tokenizer-Nano-ONNX",
         .description = "MOSS audio tokenizer - speech synthesis",
         .files = from_hub("OpenMOSS-Team/MOSS-Audio-Tokenizer-Nano-ONNX",
                           {"codec_browser_onnx_meta.json", "moss_audio_tokenizer_encode.onnx",
                            "moss_audio_tokenizer_decode_full.onnx", "moss_audio_tokenizer_decode_step.onnx",
                            "moss_audio_tokenizer_encode.data", "moss_audio_tokenizer_decode_shared.data"})},
        {.id = "Qwen3-TTS-ONNX",
         .folder = "models/Qwen3-TTS-ONNX",
         .description = "Qwen3-TTS 0.6B - high quality speech synthesis (ONNX int4 + FP32 embeddings)",
         .files = qwen3_files()},
        {.id = "Chatterbox-Multilingual-ONNX",
         .folder = "models/Chatterbox-Multilingual-ONNX",
         .description = "Chatterbox Multilingual - high quality speech synthesis",
         .files = from_hub("onnx-community/chatterbox-multilingual-ONNX",
                           {"onnx/language_model_q4f16.onnx", "onnx/language_model_q4f16.onnx_data",
                            "onnx/speech_encoder.onnx", "onnx/speech_encoder.onnx_data",
                            "onnx/embed_tokens.onnx", "onnx/embed_tokens.onnx_data",
                            "onnx/conditional_decoder.onnx", "onnx/conditional_decoder.onnx_data"})},
    };
}

}

std::span<const ModelSpec> model_catalogue()
{
    static const std::vector<ModelSpec> catalogue = make_catalogue();
    return catalogue;
}

const ModelSpec* find_model(std::string_view id)
{
    std::span<const ModelSpec> all = model_catalogue();
    auto found = std::ranges::find(all, id, &ModelSpec::id);
    return found == all.end() ? nullptr : &*found;
}

Result<const ModelSpec*> known_model(std::string_view id)
{
    if (const ModelSpec* model = find_model(id))
        return model;
    return coded_failure("ERR_MODEL_DOWNLOAD", "There is no model named {}", id);
}
