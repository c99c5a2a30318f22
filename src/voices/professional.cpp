#include "voices/professional.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "account/service.h"
#include "base/encoding.h"
#include "base/error_text.h"
#include "base/files.h"
#include "base/log.h"
#include "base/tasks.h"
#include "base/text.h"
#include "media/audio.h"
#include "media/wav.h"
#include "projects/project_facts.h"
#include "subtitles/cue_pairing.h"
#include "voices/pacing.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_professional";
constexpr int ATTEMPTS = 4;
constexpr std::uintmax_t LARGEST_REFERENCE = 10'485'760;

// The service takes 10 MiB; the first 15 s of a longer recording tell as much of a voice.
Result<std::string> read_reference(const fs::path& recording, const fs::path& output, std::stop_token stop)
{
    std::error_code error;
    if (fs::file_size(recording, error) <= LARGEST_REFERENCE || error)
        return read_file(recording);
    StagingGuard cut(staging_path_beside(output, "wav"));
    TRY(run_ffmpeg({"-i", ffmpeg_file(recording), "-t", "15", "-vn", "-ac", "1", "-ar", "44100", "-y",
                    ffmpeg_file(cut.path())},
                   std::chrono::minutes(2), stop));
    return read_file(cut.path());
}

Result<HttpRequest> make_request(const CloudVoice& voice, const ProfessionalRequest& request)
{
    HttpRequest post{.method = "POST", .url = backend_api_url("tts/professional"), .stop = request.stop};
    post.headers = TRY(bearer_auth_headers(voice.token));
    Json body = {{"text", request.text}};
    if (!request.emotion.empty())
        body["emotion"] = request.emotion;
    if (!voice.speaker.empty()) {
        body["speaker"] = voice.speaker;
    } else if (voice.reference) {
        Result<std::string> recording = read_reference(*voice.reference, request.output, request.stop);
        if (!recording)
            return failure("Failed to read reference audio: {}", recording.error());
        body["audio_data"] = base64_encode(*recording);
    }
    set_json_body(post, body);
    return post;
}

// The audio as the service sent it.
Result<std::string> ask_service(const HttpRequest& post, ProfessionalFailure& kind)
{
    static const HttpClient client({.total = std::chrono::seconds(300)});
    kind = ProfessionalFailure::Passing;
    HttpFailure transport = HttpFailure::None;
    Result<HttpResponse> reply = client.send(post, &transport);
    if (!reply) {
        const char* what = transport == HttpFailure::Timeout ? "request timed out"
                           : transport == HttpFailure::Connect
                               ? "could not establish TCP/TLS connection to backend"
                               : "network-level error";
        log_error(LOG, "[TtsProfessional] Send phase failed: {} — {}", what, reply.error());
        return failure("TTS request failed ({}): {}", what, reply.error());
    }
    const std::string body = reply->status == 200 ? "" : reply_for_log(post, *reply);
    if (reply->status == 429)
        return failure("TTS rate limited (HTTP 429): {}", trim(body));
    if (reply->status == 200) {
        std::string type = reply->header("content-type").value_or("");
        if (type.find("audio") == type.npos)
            return failure("Unexpected response type: {}", reply_for_log(post, *reply));
        kind = ProfessionalFailure::Text;
        if (reply->body.empty())
            return failure(
                "TTS API error (empty audio body): the backend reported success but delivered no audio");
        return std::move(reply->body);
    }
    if (reply->failure_kind() != ErrorKind::Passing)
        kind = ProfessionalFailure::Service;
    if (reply->status == 401 || reply->status == 403)
        return failure("Authentication failed (HTTP {})", reply->status);
    return failure("TTS API error (HTTP {}): {}", reply->status, body);
}

Result<> publish(const std::string& audio, const ProfessionalRequest& request, ProfessionalFailure& kind)
{
    StagingGuard answer(staging_path_beside(request.output, "mp3"));
    kind = ProfessionalFailure::Service; // a full disk will not take the next line either
    if (Result<> written = write_file_atomic(answer.path(), audio); !written)
        return failure("Failed to save audio file: {}", written.error());
    if (Result<> decoded = decode_to_wav(answer.path(), request.output, request.stop); !decoded) {
        if (decoded.error().kind != ErrorKind::DiskFull)
            kind = ProfessionalFailure::Text;
        fs::path kept = move_aside(answer.path());
        return failure("Failed to publish the decoded dub: {} (the response was kept at {} for inspection)",
                       decoded.error(), kept.string());
    }
    Result<WavReader> wav = WavReader::open(request.output);
    if (wav && is_silent(TRY(wav->read_mono(0, wav->frames())), wav->format().sample_rate)) {
        kind = ProfessionalFailure::Text;
        std::error_code ignored;
        fs::remove(request.output, ignored);
        return failure("The answer holds no sound");
    }
    return {};
}

// An overlong line would run into the next one. Clips that cannot be paced are still worth having.
void pace(ProfessionalClips& spoken, const fs::path& folder)
{
    std::optional<std::uint32_t> rate = read_wav_sample_rate(spoken.clips.front().path);
    if (!rate) {
        log_error(LOG, "[TtsProfessional] Pacing skipped: {} cannot be read",
                  spoken.clips.front().path.string());
        return;
    }
    spoken.sample_rate = *rate;
    Result<PacingSummary> paced = pace_clips(spoken.clips, *rate);
    if (!paced) {
        log_error(LOG, "[TtsProfessional] Pacing could not rewrite a clip: {}", paced.error());
        return;
    }
    if (Result<> written = write_clips_metadata(folder, spoken.clips, MetadataFile::Replace); !written)
        log_warn(LOG, "[TtsProfessional] Failed to write clips_metadata.json: {}", written.error());
}

}

Result<> call_professional_tts(const CloudVoice& voice, const ProfessionalRequest& request,
                               ProfessionalFailure* why, const ProfessionalPace& pace)
{
    ProfessionalFailure ignored;
    ProfessionalFailure& kind = why ? *why : ignored;
    kind = ProfessionalFailure::Service;
    const HttpRequest post = TRY(make_request(voice, request));
    std::string last_error;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        if (attempt > 0) {
            auto wait = pace.first_retry * (1 << (attempt - 1));
            log_warn(LOG, "[TtsProfessional] Retry {}/{} after {} ms (previous error: {})", attempt,
                     ATTEMPTS - 1, wait.count(), last_error);
            wait_for(request.stop, wait);
        }
        Result<std::string> audio = ask_service(post, kind);
        Result<> published;
        if (audio)
            published = publish(*audio, request, kind);
        if (request.stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        if (audio && published) {
            kind = ProfessionalFailure::None;
            log_info(LOG, "[TtsProfessional] Success: {}", request.output.string());
            return {};
        }
        last_error = audio ? published.error() : audio.error();
        if (kind != ProfessionalFailure::Passing) {
            log_error(LOG, "[TtsProfessional] Answer refused or undeliverable, not retrying: {}", last_error);
            return failure("{}", last_error);
        }
    }
    return failure("TTS request failed after {} retries: {}", ATTEMPTS - 1, last_error);
}

std::vector<std::string> cue_emotions(const fs::path& project_folder, std::span<const SrtCue> cues,
                                      EditState state)
{
    std::map<int, std::string> by_line; // of the film, which a cue may be a part of
    if (Result<Json> rows = read_json_file(file_in_state(srt_dir(project_folder) / "emotions.json", state));
        rows && rows->is_array())
        for (const Json& row : *rows)
            by_line.emplace(member_or(row, "index", 0), member_or(row, "emotion", ""));
    std::vector<std::string> emotions;
    for (const CueOrigin& origin : find_cue_lines(project_folder, cues, state)) {
        auto known = by_line.find(origin.line);
        emotions.push_back(known == by_line.end() ? "" : known->second);
    }
    return emotions;
}

std::string voice_mark(const CloudVoice& voice)
{
    return voice.speaker.empty() ? voice_mark(voice.reference) : voice.speaker;
}

Json cloud_recipe(const std::string& voice_mark, const std::string& text, const std::string& emotion)
{
    return Json::array({"cloud", voice_mark, text, emotion});
}

Result<ProfessionalClips> professional_cue_loop(const CloudVoice& voice, const ProfessionalJob& job,
                                                const ProfessionalPace& speed)
{
    if (Result<> made = make_folder(job.clip_folder); !made)
        return failure("Failed to create clips directory {}: {}", job.clip_folder.string(), made.error());
    std::size_t total = 0, done = 0;
    for (const SrtCue& cue : job.cues)
        total += character_count(cue.text);

    const std::string mark = voice_mark(voice);
    ProfessionalClips spoken;
    for (std::size_t i = 0; i < job.cues.size(); ++i) {
        const SrtCue& cue = job.cues[i];
        if (!has_words(cue.text)) {
            log_warn(LOG, "[TtsProfessional] Cue {} has no text; nothing was voiced for it", cue.index);
            spoken.dropped.push_back({cue.index, "empty subtitle text"});
            continue;
        }
        if (!job.rooms[i].exists()) {
            spoken.dropped.push_back({cue.index, NO_ROOM});
            continue;
        }
        done += character_count(cue.text);
        const std::string text = visible_subtitle_text(cue.text);
        const std::string emotion = job.emotions.empty() ? "" : job.emotions[i];
        const Json recipe = cloud_recipe(mark, text, emotion);
        ClipTiming clip = new_clip(cue.index, job.rooms[i], job.clip_folder);
        if (job.spoken && job.spoken->fetch(recipe, clip)) {
            spoken.clips.push_back(std::move(clip));
            continue;
        }
        const auto begin = std::chrono::steady_clock::now();
        ProfessionalFailure kind;
        Result<> called = call_professional_tts(
            voice, {.text = text, .emotion = emotion, .output = clip.path, .stop = job.stop}, &kind, speed);
        if (job.stop.stop_requested())
            return std::unexpected(user_cancelled_error());
        if (!called && kind == ProfessionalFailure::Service) {
            log_error(LOG, "[TtsProfessional] Aborting the cue loop at index {}: {}", cue.index,
                      called.error());
            return std::unexpected(called.error());
        }
        if (called) {
            if (job.spoken)
                job.spoken->keep(recipe, clip);
            spoken.clips.push_back(std::move(clip));
        } else {
            log_error(LOG, "[TtsProfessional] Cue {} was not voiced: {} - the timeline keeps a hole here",
                      cue.index, called.error());
            spoken.dropped.push_back({cue.index, called.error()});
        }
        if (job.progress)
            job.progress(static_cast<int>(10 + done * 80 / total));
        if (i + 1 < job.cues.size())
            wait_for(job.stop, begin + speed.between_cues - std::chrono::steady_clock::now());
    }
    if (!spoken.clips.empty())
        pace(spoken, job.clip_folder);
    return spoken;
}
