// The part of sherpa-onnx's C interface that we call. The library ships no header: these declarations fit
// version 1.13.8 and no other, since its structures grow between releases; a test compares them with it.
#pragma once

#include <cstdint>
#include <exception>

#include "base/log.h"

extern "C" {

const char* SherpaOnnxGetVersionStr();

// ---- Voice activity ----

struct SherpaOnnxVadModel {
    const char* model;
    float threshold;
    float min_silence_duration; // seconds, as all durations here
    float min_speech_duration;
    std::int32_t window_size; // samples
    float max_speech_duration;
};
struct SherpaOnnxVadModelConfig {
    SherpaOnnxVadModel silero_vad;
    std::int32_t sample_rate;
    std::int32_t num_threads;
    const char* provider;
    std::int32_t debug;
    SherpaOnnxVadModel ten_vad;
};
struct SherpaOnnxSpeechSegment {
    std::int32_t start; // in samples
    float* samples;
    std::int32_t n;
};
struct SherpaOnnxVoiceActivityDetector;

const SherpaOnnxVoiceActivityDetector* SherpaOnnxCreateVoiceActivityDetector(const SherpaOnnxVadModelConfig*,
                                                                             float buffer_seconds);
void SherpaOnnxDestroyVoiceActivityDetector(const SherpaOnnxVoiceActivityDetector*);
void SherpaOnnxVoiceActivityDetectorAcceptWaveform(const SherpaOnnxVoiceActivityDetector*,
                                                   const float* samples, std::int32_t count);
void SherpaOnnxVoiceActivityDetectorFlush(const SherpaOnnxVoiceActivityDetector*);
std::int32_t SherpaOnnxVoiceActivityDetectorEmpty(const SherpaOnnxVoiceActivityDetector*);
const SherpaOnnxSpeechSegment* SherpaOnnxVoiceActivityDetectorFront(const SherpaOnnxVoiceActivityDetector*);
void SherpaOnnxVoiceActivityDetectorPop(const SherpaOnnxVoiceActivityDetector*);
void SherpaOnnxDestroySpeechSegment(const SherpaOnnxSpeechSegment*);

// ---- Recognition of whole recordings ----

struct SherpaOnnxOfflineSenseVoice {
    const char* model;
    const char* language;
    std::int32_t use_itn; // writes numbers as digits
};
// One member for each kind of model; those that are not used stay empty.
struct SherpaOnnxOfflineModelConfig {
    const char* transducer[3];
    const char* paraformer;
    const char* nemo_ctc;
    struct {
        const char* texts[4];
        std::int32_t numbers[3];
    } whisper;
    const char* tdnn;

    const char* tokens;
    std::int32_t num_threads;
    std::int32_t debug;
    const char* provider;
    const char* model_type;
    const char* modeling_unit;
    const char* bpe_vocab;
    const char* telespeech_ctc;

    SherpaOnnxOfflineSenseVoice sense_voice;
    const char* moonshine[5];
    const char* fire_red_asr[2];
    const char* dolphin;
    const char* zipformer_ctc;
    struct {
        const char* texts[4];
        std::int32_t use_pnc;
    } canary;
    const char* wenet_ctc;
    const char* omnilingual;
    const char* medasr;
    struct {
        const char* texts[6];
        std::int32_t max_new_tokens;
        float temperature, top_p;
        std::int32_t seed;
        const char* language;
        std::int32_t itn;
        const char* hotwords;
    } funasr_nano;
    const char* fire_red_asr_ctc;
    struct {
        const char* texts[4];
        std::int32_t max_total_len, max_new_tokens;
        float temperature, top_p;
        std::int32_t seed;
        const char* hotwords;
    } qwen3_asr;
    struct {
        const char* texts[3];
        std::int32_t use_punct, use_itn;
    } cohere_transcribe;
};
struct SherpaOnnxOfflineRecognizerConfig {
    struct {
        std::int32_t sample_rate;
        std::int32_t feature_dim;
    } features;
    SherpaOnnxOfflineModelConfig model;
    struct {
        const char* model;
        float scale;
    } language_model;
    const char* decoding_method;
    std::int32_t max_active_paths;
    const char* hotwords_file;
    float hotwords_score;
    const char* rule_fsts;
    const char* rule_fars;
    float blank_penalty;
    const char* homophones[3];
};
struct SherpaOnnxOfflineRecognizer;
struct SherpaOnnxOfflineStream;

const SherpaOnnxOfflineRecognizer*
SherpaOnnxCreateOfflineRecognizer(const SherpaOnnxOfflineRecognizerConfig*);
void SherpaOnnxDestroyOfflineRecognizer(const SherpaOnnxOfflineRecognizer*);
const SherpaOnnxOfflineStream* SherpaOnnxCreateOfflineStream(const SherpaOnnxOfflineRecognizer*);
void SherpaOnnxDestroyOfflineStream(const SherpaOnnxOfflineStream*);
void SherpaOnnxAcceptWaveformOffline(const SherpaOnnxOfflineStream*, std::int32_t sample_rate,
                                     const float* samples, std::int32_t count);
void SherpaOnnxDecodeOfflineStream(const SherpaOnnxOfflineRecognizer*, const SherpaOnnxOfflineStream*);
const char* SherpaOnnxGetOfflineStreamResultAsJson(const SherpaOnnxOfflineStream*);
void SherpaOnnxDestroyOfflineStreamResultJson(const char*);

// ---- Voices as vectors ----

struct SherpaOnnxSpeakerEmbeddingExtractorConfig {
    const char* model;
    std::int32_t num_threads;
    std::int32_t debug;
    const char* provider;
};
struct SherpaOnnxSpeakerEmbeddingExtractor;
struct SherpaOnnxOnlineStream;

const SherpaOnnxSpeakerEmbeddingExtractor*
SherpaOnnxCreateSpeakerEmbeddingExtractor(const SherpaOnnxSpeakerEmbeddingExtractorConfig*);
void SherpaOnnxDestroySpeakerEmbeddingExtractor(const SherpaOnnxSpeakerEmbeddingExtractor*);
std::int32_t SherpaOnnxSpeakerEmbeddingExtractorDim(const SherpaOnnxSpeakerEmbeddingExtractor*);
const SherpaOnnxOnlineStream*
SherpaOnnxSpeakerEmbeddingExtractorCreateStream(const SherpaOnnxSpeakerEmbeddingExtractor*);
void SherpaOnnxOnlineStreamAcceptWaveform(const SherpaOnnxOnlineStream*, std::int32_t sample_rate,
                                          const float* samples, std::int32_t count);
void SherpaOnnxOnlineStreamInputFinished(const SherpaOnnxOnlineStream*);
std::int32_t SherpaOnnxSpeakerEmbeddingExtractorIsReady(const SherpaOnnxSpeakerEmbeddingExtractor*,
                                                        const SherpaOnnxOnlineStream*);
const float* SherpaOnnxSpeakerEmbeddingExtractorComputeEmbedding(const SherpaOnnxSpeakerEmbeddingExtractor*,
                                                                 const SherpaOnnxOnlineStream*);
void SherpaOnnxSpeakerEmbeddingExtractorDestroyEmbedding(const float*);
void SherpaOnnxDestroyOnlineStream(const SherpaOnnxOnlineStream*);

// ---- Who speaks when ----

struct SherpaOnnxOfflineSpeakerDiarizationConfig {
    struct {
        struct {
            const char* model;
            float window_shift_ratio;
        } pyannote;
        std::int32_t num_threads;
        std::int32_t debug;
        const char* provider;
    } segmentation;
    SherpaOnnxSpeakerEmbeddingExtractorConfig embedding;
    struct {
        std::int32_t num_clusters; // -1: as many as the threshold leaves
        float threshold;
        std::int32_t compute_confidence;
    } clustering;
    float min_duration_on; // seconds
    float min_duration_off;
};
struct SherpaOnnxOfflineSpeakerDiarizationSegment {
    float start, end; // seconds
    std::int32_t speaker;
    float confidence;
};
struct SherpaOnnxOfflineSpeakerDiarization;
struct SherpaOnnxOfflineSpeakerDiarizationResult;

const SherpaOnnxOfflineSpeakerDiarization*
SherpaOnnxCreateOfflineSpeakerDiarization(const SherpaOnnxOfflineSpeakerDiarizationConfig*);
void SherpaOnnxDestroyOfflineSpeakerDiarization(const SherpaOnnxOfflineSpeakerDiarization*);
std::int32_t SherpaOnnxOfflineSpeakerDiarizationGetSampleRate(const SherpaOnnxOfflineSpeakerDiarization*);
// The library ignores what the callback answers.
const SherpaOnnxOfflineSpeakerDiarizationResult* SherpaOnnxOfflineSpeakerDiarizationProcessWithCallback(
    const SherpaOnnxOfflineSpeakerDiarization*, const float* samples, std::int32_t count,
    std::int32_t (*progress)(std::int32_t done, std::int32_t total, void* argument), void* argument);
void SherpaOnnxOfflineSpeakerDiarizationDestroyResult(const SherpaOnnxOfflineSpeakerDiarizationResult*);
std::int32_t
SherpaOnnxOfflineSpeakerDiarizationResultGetNumSegments(const SherpaOnnxOfflineSpeakerDiarizationResult*);
const SherpaOnnxOfflineSpeakerDiarizationSegment*
SherpaOnnxOfflineSpeakerDiarizationResultSortByStartTime(const SherpaOnnxOfflineSpeakerDiarizationResult*);
void SherpaOnnxOfflineSpeakerDiarizationDestroySegment(const SherpaOnnxOfflineSpeakerDiarizationSegment*);
}

// Exceptions of the inference runtime pass through the C interface, for example from a damaged model.
template <class Call>
auto call_sherpa_onnx(const Call& call) -> decltype(call())
{
    try {
        return call();
    } catch (const std::exception& error) {
        log_error("lumastra_lib::services::sherpa_onnx", "[SherpaOnnx] {}", error.what());
        return {};
    }
}
