// What a project's record says about its processing, for every page that judges it. No status is compared with
// another by order: 21 to 31 are steps at work although 17 means completed.

const CANCELLED_STATUS = 19;
const FAILED_STATUS = 20;
const PROCESSING_STATUS = 31; // a tool works on its project

function isFinishedStatus(status) {
    return status === 17 || status === 18;
}

// 8 and 12 are missing: they also mark an idle project that waits to be continued.
function isRunningStatus(status) {
    return [3, 5, 7, 9, 11, 13, 21, 23, 25, 27, 29, 31].includes(status);
}

// The program's own steps, in its order (a test compares them): key, label, the status while it runs, the mark once it
// is done.
const DUBBING_STEPS = [
    ["audio_extract", "Audio Extraction", 3, 4],
    ["subtitle_remove", "Subtitle Removal", 27, 5],
    ["vocals_separate", "Voice Separation", 5, 6],
    ["subtitle_recognition", "Speech Recognition", 7, 8],
    ["speaker_diarize", "Speaker Identification", null, 9],
    ["emotion_recognition", "Emotion Recognition", 29, 10],
    ["translation", "Translation", 9, 11],
    ["tts_synthesis", "Audio Generation", 11, 12],
    ["subtitle_position", "Subtitle Position", null, 13],
    ["video_merge", "Video Merge", 13, 14],
];
const SUBTITLE_STEPS = [
    ["audio_extract", "Audio Extraction", 3, 11],
    ["subtitle_remove", "Subtitle Removal", 27, 12],
    ["subtitle_recognition", "Speech Recognition", 7, 13],
    ["speaker_diarize", "Speaker Diarization", 25, 14],
    ["subtitle_correction", "Correction", 23, 15],
    ["subtitle_burn", "Subtitle Burn", 21, 16],
];
const DUB_STEPS = [
    ["audio_extract", "Audio Extraction", 3, 4],
    ["subtitle_remove", "Subtitle Removal", 27, 5],
    ["vocals_separate", "Voice Separation", 5, 6],
    ["subtitle_recognition", "Speech Recognition", 7, 8],
    ["speaker_diarize", "Speaker Identification", 9, 9],
    ["emotion_recognition", "Emotion Recognition", 29, 10],
    ["tts_synthesis", "Audio Generation", 11, 12],
    ["video_merge", "Video Merge", 13, 14],
];

// [{key, label, running, done}]
function getPipelineStages(projectType) {
    const steps = { 3: SUBTITLE_STEPS, 4: DUB_STEPS }[projectType] ?? DUBBING_STEPS;
    return steps.map(([key, label, running, done]) => ({ key, label, running, done }));
}

// From the status to the key of the step that runs under it.
function getRunningStepMap(projectType) {
    const steps = getPipelineStages(projectType).filter(({ running }) => running);
    return Object.fromEntries(steps.map(({ key, running }) => [running, key]));
}

function projectTypeOf(project) {
    return project.project_type ?? project.type ?? 1;
}

// The stages that the project's own settings leave.
function computeActiveSteps(project) {
    const type = projectTypeOf(project);
    const isOn = (flag, fallback) => Boolean(project[flag] ?? fallback);
    const switches = {
        subtitle_remove: isOn("enable_subtitle_remove", false),
        speaker_diarize: isOn("enable_multi_speaker", type === 4),
        emotion_recognition: isOn("enable_emotion_recognition", false),
        subtitle_correction: isOn("enable_srt_correction", true),
        tts_synthesis: isOn("enable_tts", true),
    };
    return getPipelineStages(type).filter(({ key }) => switches[key] ?? true);
}

function isStepDone({ complete_step: mark = 0 }, stage) {
    return mark >= stage.done;
}

// The step from which an ended run is taken up again.
function stepToRetry(project) {
    const steps = computeActiveSteps(project);
    return project.failed_step || (steps.find((stage) => !isStepDone(project, stage)) ?? steps[0]).key;
}

// By status code: label and look.
const STATUS_PILLS = [
    ["Not Started", "pending"],
    ["Created", "pending"],
    ["Uploaded", "pending"],
    ["Audio Extracting", "running"],
    ["Audio Extraction Complete", "running"],
    ["Vocal Separation in Progress", "running"],
    ["Vocal Separation Complete", "running"],
    ["Voice Recognition in Progress", "running"],
    ["Voice Recognition Complete", "running"],
    ["Translating Subtitles", "running"],
    ["Translation Complete", "running"],
    ["Generating Audio", "running"],
    ["Audio Generated", "running"],
    ["Merging Video", "running"],
    ["Video Synthesis Complete", "running"],
    ["Completed", "completed"],
    ["Exported", "completed"],
    ["Completed", "completed"],
    ["Exported", "completed"],
    ["Cancelled", "cancelled"],
    ["Failed", "error"],
    ["Burning Subtitles", "running"],
    ["Subtitles Burned", "completed"],
    ["Correction", "running"],
    ["Correction", "running"],
    ["Speaker Diarization", "running"],
    ["Speaker Diarization", "running"],
    ["Subtitle Removal", "running"],
    ["Subtitle Removal", "running"],
    ["Emotion Recognition", "running"],
    ["Emotion Recognition", "running"],
    ["Processing", "running"],
    ["Processing", "running"],
];

function getStatusLabel(status) {
    return t(STATUS_PILLS[status]?.[0] ?? (status || status === 0 ? String(status) : "Not Started"));
}

function getStatusClass(status) {
    return `status-${STATUS_PILLS[status]?.[1] ?? "pending"}`;
}

// Begun and not at work: interrupted, or waiting for a look at its subtitles.
function isResting(project) {
    return getStatusClass(project.status) === "status-running" && !isAtWork(project);
}

// The project that is being processed, as far as the front-end has heard. A run ends with an event named "flow_...".
let runningProjectId = null;

host.listen("pipeline-event", ({ payload }) => {
    const before = runningProjectId;
    const hasEnded = payload.event.startsWith("flow_");
    if (!hasEnded) runningProjectId = payload.project_id;
    else if (runningProjectId === payload.project_id) runningProjectId = null;
    // At once: quitting leaves the page no time for it.
    if (runningProjectId !== before) window.errorRecovery.save();
});

// Also between two steps, of which the status says nothing.
function isAtWork({ id, status }, running = runningProjectId) {
    return isRunningStatus(Number(status)) || id === running;
}
