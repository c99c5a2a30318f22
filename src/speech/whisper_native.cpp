#include "speech/whisper_native.h"

#include <algorithm>
#include <fstream>
#include <memory>
#include <thread>

#include <whisper.h>

#include "base/files.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/released_by.h"
#include "base/tasks.h"
#include "base/text.h"
#include "media/audio.h"
#include "speech/simplified_chinese.h"
#include "speech/timed_segment.h"
#include "speech/whisper_postprocess.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::whisper_native";
constexpr const char* CANCELLED = "Whisper transcription cancelled by user";
constexpr int SAMPLE_RATE = 16000;

using Context = std::unique_ptr<whisper_context, ReleasedBy<whisper_free>>;
using State = std::unique_ptr<whisper_state, ReleasedBy<whisper_free_state>>;

struct Recognition {
    std::vector<TimedSegment> segments;
    std::string language; // a code, or "unknown"
};

int thread_count()
{
    unsigned available = std::thread::hardware_concurrency();
    return std::clamp(static_cast<int>(available == 0 ? 4 : available) * 2 / 3, 2, 4);
}

std::string error_of(int code)
{
    switch (code) {
    case -1:
        return "Failed to calculate the spectrogram for some reason.";
    case 7:
        return "Failed to run the encoder.";
    case 8:
        return "Failed to run the decoder.";
    default:
        return fmt::format("Generic whisper error. Varies depending on the function. Error code: {}", code);
    }
}

// The library counts time in hundredths of a second.
std::chrono::milliseconds from_whisper_time(std::int64_t time)
{
    return std::chrono::milliseconds(time * 10);
}

std::string segment_text(whisper_state* state, int segment)
{
    const char* text = whisper_full_get_segment_text_from_state(state, segment);
    return std::string(trim(replace_invalid_utf8(text ? text : "")));
}

// Told a language that it does not know, the library hears nonsense: better let it find out. "pt-BR" is "pt".
std::string known_language(std::string_view language)
{
    std::string code = ascii_lower(language.substr(0, language.find_first_of("-_")));
    return whisper_lang_id(code.c_str()) >= 0 ? code : "";
}

// Tells the user what was heard as soon as it is known.
struct Listener {
    const MediaProgress& progress;
    double duration; // seconds

    static void hear(whisper_context*, whisper_state* state, int new_segments, void* listener)
    {
        // No exception may enter the library.
        run_guarded("whisper progress", [&] {
            int count = whisper_full_n_segments_from_state(state);
            for (int segment = count - new_segments; segment < count; segment++)
                static_cast<Listener*>(listener)->report(state, segment);
        });
    }
    void report(whisper_state* state, int segment) const
    {
        double end = from_whisper_time(whisper_full_get_segment_t1_from_state(state, segment)) /
                     std::chrono::duration<double>(1);
        int percent = std::min(saturate<int>(end / duration * 75), 75) + 10;
        progress(percent, "Transcribing: " + segment_text(state, segment));
    }
};

// A model's file, for the library to read. Its own way to open one cannot be stopped.
struct ModelSource {
    std::ifstream file;
    std::stop_token stop;

    static std::size_t read(void* source, void* bytes, std::size_t count)
    {
        static_cast<ModelSource*>(source)->file.read(static_cast<char*>(bytes),
                                                     static_cast<std::streamsize>(count));
        return count;
    }
    // Asked before each layer. A model that ends too early is refused.
    static bool has_ended(void* source)
    {
        auto& [file, stop] = *static_cast<ModelSource*>(source);
        return file.eof() || stop.stop_requested();
    }
};

// Null when the file is no model, or `stop` came.
Context load_context(const fs::path& model, std::stop_token stop)
{
    ModelSource source{std::ifstream(model, std::ios::binary), std::move(stop)};
    if (!source.file)
        return nullptr;
    whisper_model_loader loader{&source, ModelSource::read, ModelSource::has_ended, [](void*) {}};
    whisper_context_params options = whisper_context_default_params();
    options.use_gpu = false;
    options.flash_attn = false;
    return Context(whisper_init_with_params_no_state(&loader, options));
}

bool should_abort(void* stop)
{
    return static_cast<std::stop_token*>(stop)->stop_requested();
}

Result<Recognition> recognize(const fs::path& model, const std::string& language,
                              const std::vector<float>& samples, const MediaProgress& progress,
                              std::stop_token stop)
{
    whisper_log_set([](ggml_log_level, const char*, void*) {}, nullptr); // it would write to the terminal

    const Context context = load_context(model, stop);
    if (stop.stop_requested())
        return failure(ErrorKind::Cancelled, "{}", CANCELLED);
    if (!context)
        return failure(ErrorKind::UnusableModel,
                       "Failed to create Whisper context: Failed to create a new whisper context.");
    State state(whisper_init_state(context.get()));
    if (!state)
        return failure("Failed to create Whisper state: Failed to create a new whisper context.");

    Listener listener{progress, static_cast<double>(samples.size()) / SAMPLE_RATE};
    whisper_full_params options = whisper_full_default_params(WHISPER_SAMPLING_BEAM_SEARCH);
    options.beam_search.beam_size = 5;
    options.beam_search.patience = 0;
    options.n_threads = thread_count();
    options.print_special = options.print_progress = options.print_realtime = options.print_timestamps =
        false;
    options.suppress_blank = true;
    options.suppress_nst = true;
    options.max_initial_ts = 1.0F;
    options.entropy_thold = 2.4F;
    options.logprob_thold = -1.0F;
    const std::string known = known_language(language);
    options.language = known.empty() ? nullptr : known.c_str();
    options.new_segment_callback = Listener::hear;
    options.new_segment_callback_user_data = &listener;
    options.abort_callback = should_abort;
    options.abort_callback_user_data = &stop;

    log_info(LOG, "[Whisper Native] Running inference: {} samples, {} threads, lang={}", samples.size(),
             options.n_threads, options.language ? options.language : "auto");
    int code = whisper_full_with_state(context.get(), state.get(), options, samples.data(),
                                       static_cast<int>(samples.size()));
    if (stop.stop_requested()) {
        log_info(LOG, "[Whisper Native] Stopped on user request");
        return failure(ErrorKind::Cancelled, "{}", CANCELLED);
    }
    if (code != 0)
        return failure("Whisper inference failed: {}", error_of(code));

    Recognition recognition;
    const std::int64_t sound_end = static_cast<std::int64_t>(samples.size()) * 100 / SAMPLE_RATE;
    for (int i = 0; i < whisper_full_n_segments_from_state(state.get()); i++) {
        // The model always hears 30 seconds, and words in the silence behind a shorter sound.
        std::int64_t start = whisper_full_get_segment_t0_from_state(state.get(), i);
        std::int64_t end = std::min(whisper_full_get_segment_t1_from_state(state.get(), i), sound_end);
        if (start >= sound_end)
            continue;
        std::string text = segment_text(state.get(), i);
        std::string lower = to_lower(text);
        if (!text.empty() && lower != "[blank_audio]" && lower != "[blank audio]")
            recognition.segments.push_back(
                {std::move(text), from_whisper_time(start), from_whisper_time(end)});
    }
    const char* heard = whisper_lang_str(whisper_full_lang_id_from_state(state.get()));
    recognition.language = heard ? heard : "unknown";
    return recognition;
}

// The library throws on a model whose words or layers are not those of Whisper.
Result<Recognition> recognize_guarded(const fs::path& model, const std::string& language,
                                      const std::vector<float>& samples, const MediaProgress& progress,
                                      std::stop_token stop)
{
    try {
        return recognize(model, language, samples, progress, std::move(stop));
    } catch (const std::bad_alloc& error) {
        return failure(ErrorKind::OutOfMemory, "Whisper inference failed: {}", error.what());
    } catch (const std::exception& error) {
        return failure(ErrorKind::UnusableModel, "Whisper inference failed: {}", error.what());
    }
}

std::string normalize_language(std::string_view language)
{
    std::string code = to_lower(trim(language));
    return code.starts_with("zh") ? "zh" : code;
}

}

Result<std::string> transcribe_with_whisper(const WhisperRequest& request, const MediaProgress& progress,
                                            std::stop_token stop)
{
    log_info(LOG, "[Whisper Native] transcribe() called: input={}, output={}, lang={}, model={}",
             request.input, request.output, request.language, request.model);
    if (stop.stop_requested())
        return failure(ErrorKind::Cancelled, "{}", CANCELLED);
    std::string folder = "whisper-ggml-" + request.model;
    fs::path model = request.models_dir / folder / fmt::format("ggml-{}.bin", request.model);
    if (!is_plain_name(request.model) || !path_exists(model))
        return failure("Whisper model not found at {}. Run ensure_model(\"{}\") first.", model.string(),
                       folder);

    progress(5, "Loading audio...");
    Result<std::vector<float>> samples = load_analysis_row(request.input, SAMPLE_RATE, stop);
    if (stop.stop_requested())
        return failure(ErrorKind::Cancelled, "{}", CANCELLED);
    if (!samples)
        return std::unexpected(samples.error());
    // Reading completes the last block with silence.
    auto last =
        std::ranges::find_if(samples->rbegin(), samples->rend(), [](float each) { return each != 0; });
    if (last != samples->rend())
        samples->erase(last.base(), samples->end());
    double duration = static_cast<double>(samples->size()) / SAMPLE_RATE;
    log_info(LOG, "[Whisper Native] Audio loaded: {} samples ({:.1f}s at 16kHz)", samples->size(), duration);

    progress(10, "Starting transcription...");
    if (samples->empty())
        return failure("Audio samples are empty");
    Recognition heard = TRY(recognize_guarded(model, request.language, *samples, progress, stop));
    log_info(LOG, "[Whisper Native] Transcription complete: {} segments, language={}", heard.segments.size(),
             heard.language);
    write_asr_raw(request.output, {"whisper-native", request.model, "[Whisper Native]"}, heard.language,
                  duration, heard.segments);

    std::vector<TimedSegment> lines = split_long_segments(filter_hallucinations(heard.segments));
    std::string language = normalize_language(heard.language);
    if (language == "zh")
        for (TimedSegment& line : lines)
            line.text = to_simplified_chinese(line.text);
    progress(90, "Writing subtitles...");
    TRY(write_segments_as_srt(request.output, lines));
    progress(100, "Transcription complete");
    log_info(LOG, "[Whisper Native] Done: {} (language: {})", request.output, language);
    return language;
}
