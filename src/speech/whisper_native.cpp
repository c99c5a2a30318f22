#include "speech/whisper_native.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <memory>
#include <numeric>
#include <span>
#include <thread>

#include <whisper.h>

#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/released_by.h"
#include "base/tasks.h"
#include "base/text.h"
#include "speech/whisper_postprocess.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::whisper_native";

using Context = std::unique_ptr<whisper_context, ReleasedBy<whisper_free>>;
using State = std::unique_ptr<whisper_state, ReleasedBy<whisper_free_state>>;

// More do not make it faster.
int thread_count()
{
    return static_cast<int>(std::clamp(std::thread::hardware_concurrency(), 1U, 4U));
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

// Tells how far the library is.
struct Listener {
    const RecognitionProgress& progress;
    double duration; // seconds

    static void hear(whisper_context*, whisper_state* state, int, void* listener)
    {
        // No exception may enter the library.
        run_guarded("whisper progress", [&] { static_cast<Listener*>(listener)->report(state); });
    }
    void report(whisper_state* state) const
    {
        const int last = whisper_full_n_segments_from_state(state) - 1;
        const double end = from_whisper_time(whisper_full_get_segment_t1_from_state(state, last)) /
                           std::chrono::duration<double>(1);
        progress(static_cast<int>(std::min(end / duration, 1.0) * 100));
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
    options.flash_attn = true;
    return Context(whisper_init_with_params_no_state(&loader, options));
}

bool should_abort(void* stop)
{
    return static_cast<std::stop_token*>(stop)->stop_requested();
}

// The library judges by the first half minute, which may be silence or music. This hears the loudest one of
// each fifth of the film. Null when all is silent.
const char* find_language(whisper_context* context, whisper_state* state, std::span<const float> samples,
                          std::stop_token stop)
{
    constexpr std::size_t WINDOW = std::size_t{30} * Speech::SAMPLE_RATE, PARTS = 5;
    struct Window {
        std::span<const float> samples;
        float loudness = 0;
    };
    std::vector<Window> windows;
    for (std::size_t begin = 0; begin < samples.size(); begin += WINDOW) {
        auto window = samples.subspan(begin, std::min(WINDOW, samples.size() - begin));
        windows.push_back(
            {window, std::sqrt(std::inner_product(window.begin(), window.end(), window.begin(), 0.0F))});
    }
    std::vector<float> sums(static_cast<std::size_t>(whisper_lang_max_id()) + 1), chances(sums.size());
    const std::size_t parts = std::min(PARTS, windows.size());
    for (std::size_t part = 0; part < parts && !stop.stop_requested(); part++) {
        const std::size_t first = part * windows.size() / parts, end = (part + 1) * windows.size() / parts;
        const Window& loudest =
            *std::ranges::max_element(std::span(windows).subspan(first, end - first), {}, &Window::loudness);
        if (whisper_pcm_to_mel_with_state(context, state, loudest.samples.data(),
                                          static_cast<int>(loudest.samples.size()), thread_count()) != 0 ||
            whisper_lang_auto_detect_with_state(context, state, 0, thread_count(), chances.data()) < 0)
            continue;
        for (std::size_t language = 0; language < sums.size(); language++)
            sums[language] += loudest.loudness * chances[language];
    }
    const auto found = std::ranges::max_element(sums);
    return *found > 0 ? whisper_lang_str(static_cast<int>(found - sums.begin())) : nullptr;
}

Result<Recognition> recognize(const fs::path& model, const WhisperRequest& request, const Speech& speech,
                              const RecognitionProgress& progress, std::stop_token stop)
{
    whisper_log_set([](ggml_log_level, const char*, void*) {}, nullptr); // it would write to the terminal

    const Context context = load_context(model, stop);
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (!context)
        return failure(ErrorKind::UnusableModel,
                       "Failed to create Whisper context: Failed to create a new whisper context.");
    State state(whisper_init_state(context.get()));
    if (!state)
        return failure("Failed to create Whisper state: Failed to create a new whisper context.");

    Listener listener{progress, speech.seconds()};
    whisper_full_params options = whisper_full_default_params(WHISPER_SAMPLING_BEAM_SEARCH);
    options.beam_search.beam_size = 5;
    options.beam_search.patience = 0;
    options.greedy.best_of = 5; // for what had to be decoded again
    options.n_threads = thread_count();
    options.print_special = options.print_progress = options.print_realtime = options.print_timestamps =
        false;
    options.suppress_blank = true;
    options.suppress_nst = true;
    options.max_initial_ts = 1.0F;
    options.entropy_thold = 2.4F;
    options.logprob_thold = -1.0F;
    const std::string known = known_language(request.language);
    options.language =
        known.empty() ? find_language(context.get(), state.get(), speech.samples, stop) : known.c_str();
    options.new_segment_callback = Listener::hear;
    options.new_segment_callback_user_data = &listener;
    options.abort_callback = should_abort;
    options.abort_callback_user_data = &stop;

    log_info(LOG, "[Whisper Native] Running inference: {} samples, {} threads, lang={}",
             speech.samples.size(), options.n_threads, options.language ? options.language : "auto");
    int code = whisper_full_with_state(context.get(), state.get(), options, speech.samples.data(),
                                       static_cast<int>(speech.samples.size()));
    if (stop.stop_requested())
        return std::unexpected(user_cancelled_error());
    if (code != 0)
        return failure("Whisper inference failed: {}", error_of(code));

    std::vector<TimedSegment> segments;
    const std::int64_t sound_end =
        static_cast<std::int64_t>(speech.samples.size()) * 100 / Speech::SAMPLE_RATE;
    for (int i = 0; i < whisper_full_n_segments_from_state(state.get()); i++) {
        // The model always hears 30 seconds, and words in the silence behind a shorter sound.
        std::int64_t start = whisper_full_get_segment_t0_from_state(state.get(), i);
        std::int64_t end = std::min(whisper_full_get_segment_t1_from_state(state.get(), i), sound_end);
        if (start >= sound_end)
            continue;
        std::string text = segment_text(state.get(), i);
        std::string lower = to_lower(text);
        if (!text.empty() && lower != "[blank_audio]" && lower != "[blank audio]")
            segments.push_back({std::move(text), from_whisper_time(start), from_whisper_time(end)});
    }
    const char* heard = whisper_lang_str(whisper_full_lang_id_from_state(state.get()));
    return Recognition{"whisper-native", request.model, heard ? heard : "unknown",
                       split_long_segments(filter_hallucinations(segments))};
}

}

Result<Recognition> recognize_with_whisper(const Speech& speech, const WhisperRequest& request,
                                           const RecognitionProgress& progress, std::stop_token stop)
{
    std::string folder = "whisper-ggml-" + request.model;
    fs::path model = request.models_dir / folder / fmt::format("ggml-{}.bin", request.model);
    if (!is_plain_name(request.model) || !path_exists(model))
        return failure("Whisper model not found at {}. Run ensure_model(\"{}\") first.", model.string(),
                       folder);
    if (speech.samples.empty())
        return failure("Audio samples are empty");
    // The library throws on a model whose words or layers are not those of Whisper.
    try {
        return recognize(model, request, speech, progress, std::move(stop));
    } catch (const std::bad_alloc& error) {
        return failure(ErrorKind::OutOfMemory, "Whisper inference failed: {}", error.what());
    } catch (const std::exception& error) {
        return failure(ErrorKind::UnusableModel, "Whisper inference failed: {}", error.what());
    }
}
