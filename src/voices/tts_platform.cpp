/*
 * Decides whether the cloud or a local engine speaks a subtitle file, and carries the order
 * through. A route without models means the cloud, which speaks either one cue or the whole file
 * and then builds the track and the adjusted subtitles. Other routes first get their models, then
 * run synthesize_srt, with one more try after an unusable model is fetched anew. If that fails
 * too, the last route in the table may step in.
 */
#include "voices/tts_platform.h"

#include "account/auth.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/json.h"
#include "base/log.h"
#include "models/model_registry.h"
#include "voices/clip_track.h"
#include "voices/professional.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_platform";

fs::path project_of(const fs::path& subtitles)
{
    // Two levels up: "/p/subs/en.srt" belongs to "/p".
    return subtitles.parent_path().parent_path();
}

Result<SynthesisOutcome> speak_one_cue(const CloudVoice& voice, const SynthesisRequest& request,
                                       std::span<const SrtCue> cues)
{
    // Searched by the cue's number, not its position. The result may be the end iterator, so the
    // check for words has to return before cue is read again below.
    auto cue = std::ranges::find(cues, *request.only_cue, &SrtCue::index);
    const std::string text = cue == cues.end() ? "" : visible_subtitle_text(cue->text);
    if (!has_words(text))
        return failure("No text found in subtitle file");
    ClipTiming clip = new_clip(cue->index, {}, request.clip_folder.value_or(""));
    // Without a clip folder the clip is written straight to the output. With one it stays in that
    // folder, and the outcome names it there.
    if (!request.clip_folder)
        clip.path = request.output;
    // Emotions are worked out for the whole list and picked by position: a cue numbered 7 may well
    // be the fifth in the list.
    const std::string emotion =
        cue_emotions(project_of(request.subtitles), cues).at(static_cast<std::size_t>(cue - cues.begin()));
    // Lookup and keeping must use the same recipe, or a clip kept now would not be found later.
    // Whatever changes the sound belongs in it.
    const Json recipe = cloud_recipe(voice_mark(voice), text, emotion);
    if (!request.spoken || !request.spoken->fetch(recipe, clip)) {
        TRY(call_professional_tts(
            voice, {.text = text, .emotion = emotion, .output = clip.path, .stop = request.stop}));
        if (request.spoken) // the next dub says it as the user has heard it
            request.spoken->keep(recipe, clip);
    }
    return SynthesisOutcome{clip.path, {}, {}};
}

Result<SynthesisOutcome> speak_with_cloud(const SpeechOrder& order)
{
    const SynthesisRequest& request = order.synthesis;
    log_info(LOG, "[TtsPlatform] Routing to Professional TTS (ByteDance API)");
    const std::vector<SrtCue> cues = TRY(read_srt_file(request.subtitles));
    if (cues.empty())
        return failure("No text found in subtitle file");
    std::optional<std::string> token = load_auth_token();
    // Comes before any lookup of spoken lines, so even a cue that was kept earlier needs an
    // account.
    if (!token)
        return coded_failure("ERR_AUTH_REQUIRED",
                             "Professional TTS requires an account — choose a local voice instead");
    const CloudVoice voice{*token, order.speaker, request.reference};
    if (request.only_cue)
        return speak_one_cue(voice, request, cues);

    // Holds the clips when the request names no folder. It is declared at this level so that it
    // outlives the making of the track from them.
    StagingGuard scratch(staging_path_beside(request.output, "clips"));
    const std::vector<std::string> emotions = cue_emotions(project_of(request.subtitles), cues);
    ProfessionalClips spoken = TRY(
        professional_cue_loop(voice, {.cues = cues,
                                      .rooms = request.rooms.empty() ? find_line_rooms(cues) : request.rooms,
                                      .emotions = emotions,
                                      .clip_folder = request.clip_folder.value_or(scratch.path()),
                                      .spoken = request.spoken,
                                      .progress = request.progress,
                                      .stop = request.stop}));
    if (spoken.sample_rate == 0) // no clip, or none that can be read
        return coded_failure(NOTHING_SPOKEN, "No audio clips were generated: {}",
                             summarize_unvoiced_cues(spoken.dropped));
    const std::vector<PlacedClip> placed = place_clips(spoken.clips, spoken.sample_rate, spoken.dropped);
    TRY(concat_clips_to_track(placed, request.output, spoken.sample_rate));
    // Made from the same placed clips as the track, so the times in the subtitles agree with what
    // is heard.
    fs::path adjusted = TRY(write_adjusted_srt(request.subtitles, cues, placed, spoken.sample_rate));
    if (request.progress)
        request.progress(100);
    log_info(LOG, "[TtsPlatform] Professional TTS complete: {}", request.output.string());
    return SynthesisOutcome{request.output, spoken.dropped, adjusted};
}

// Which of its models did not load, an engine does not say.
Result<> fetch_speech_models_anew(const SpeechRoute& route, const ErrorText& error, std::stop_token stop)
{
    Result<> fetched = std::unexpected(error);
    for (std::string_view id : route.models) {
        // Success wins over failure, whatever the order: failed, fetched, failed gives success, as
        // a second run is worthwhile once one model is new. If all fail, the last failure is
        // returned; with no models, the error passed in.
        Result<> one = fetch_model_anew(*find_model(id), error, stop);
        if (one || !fetched)
            fetched = std::move(one);
    }
    return fetched;
}

Result<SynthesisOutcome> speak_with_engine(const SpeechRoute& route, SynthesisRequest request)
{
    log_info(LOG, "[TtsPlatform] Routing to {}, lang={}", route.models.front(), request.language);
    TRY(ensure_speech_models(route, request.stop));
    request.model_folder = model_folder(*find_model(route.models.front()));
    Result<SynthesisOutcome> spoken = synthesize_srt(*route.engine, request);
    // Only an unusable model is worth fetching again. The second run's result is returned as it
    // is, so a model that stays unusable cannot cause a loop.
    if (spoken || spoken.error().kind != ErrorKind::UnusableModel)
        return spoken;
    TRY(fetch_speech_models_anew(route, spoken.error(), request.stop));
    return synthesize_srt(*route.engine, request);
}

}

Result<const SpeechRoute*> find_speech_route(const std::string& tts_model, const std::string& language,
                                             const std::string& cloud_speaker)
{
    const SpeechRoute& route = choose_speech_route(tts_model, language);
    // A tier other than the professional one that was asked for means the language forced a
    // downgrade. That passes with a warning, unless a cloud speaker was chosen, whose voice a
    // local route cannot give.
    if (tts_model != "professional" || route.tier == tts_model)
        return &route;
    log_warn(LOG,
             "[TtsPlatform] Professional TTS only supports zh/en, target language {} not supported; "
             "downgrading to {} tier",
             language, route.tier);
    if (!cloud_speaker.empty())
        return coded_failure("ERR_BYTEDANCE_VOICE_REQUIRES_PROFESSIONAL",
                             "ByteDance online voices only work with Professional TTS, which supports "
                             "Chinese and English only. Switch the target language to Chinese or English, "
                             "or choose a built-in voice instead.");
    return &route;
}

Result<SynthesisOutcome> route_and_synthesize(SpeechOrder order)
{
    const SpeechRoute& route =
        *TRY(find_speech_route(order.tts_model, order.synthesis.language, order.speaker));
    if (route.models.empty())
        return speak_with_cloud(order);
    // The order is copied here because the fallback may need it again; the later call is the last
    // use and may move it.
    Result<SynthesisOutcome> spoken = speak_with_engine(route, order.synthesis);
    // A stop also arrives as a failure; without this check, cancelling would start the fallback
    // engine.
    if (spoken || order.synthesis.stop.stop_requested() || !route.has_fallback)
        return spoken;
    log_warn(LOG, "[TtsPlatform] {} failed, falling back to {}: {}", route.models.front(),
             speech_routes().back().models.front(), spoken.error());
    // From here the fallback's own error is what the caller sees; the first one remains only in
    // the log.
    spoken = speak_with_engine(speech_routes().back(), std::move(order.synthesis));
    if (spoken)
        spoken->used_fallback = true;
    return spoken;
}

Result<> ensure_speech_models(const SpeechRoute& route, std::stop_token stop)
{
    for (std::string_view model : route.models)
        TRY(ensure_model(model, stop));
    return {};
}

Result<> platform_preload(const std::string& tts_model, const std::string& language)
{
    const SpeechRoute& route = choose_speech_route(tts_model, language);
    if (route.models.empty()) {
        log_info(LOG, "[TtsPlatform] Professional TTS: no local model to preload");
        return {};
    }
    // Unlike speak_with_engine, this does not call ensure_speech_models first.
    return preload_engine(*route.engine, model_folder(*find_model(route.models.front())));
}

Result<> release_speech_engines()
{
    Result<> released;
    for (const SpeechRoute& route : speech_routes())
        if (route.engine)
            if (Result<> one = release_engine(*route.engine); !one && released)
                released = one;
    return released;
}
