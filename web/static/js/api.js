// Calls to the native side. Pages name what they want by method and path; the table below tells which command answers.
//
//     const project = await api.get(`/projects/${id}`);
//     await api.post("/pipeline/start", { project_id: id });
//
// A failing call throws an Error with the native text as its message and, where known, `error_code` and `status`. Of
// what the service replied only a code stands in the message: the rest may quote a password, and messages are logged.
// displayError(error) makes words for the user of it. Commands without a row are called with host.invoke.

// [method, path, command, arguments]. The first row that fits counts; without arguments the body goes out as it is.
// ":projectId" stands for letters, digits, "_" and "-"; other names for anything up to the next "/"; "*" for any rest.
const API_ROUTES = [
    ["POST", "/user/login", "login"],
    ["POST", "/auth/login", "login"],
    ["POST", "/user/register", "register"],
    ["POST", "/auth/register", "register"],
    ["POST", "/user/reset-password", "reset_password", resetPasswordArguments],
    ["POST", "/auth/reset-password", "reset_password", resetPasswordArguments],
    ["POST", "/user/request-verification-code", "request_verification_code"],
    ["POST", "/auth/request-verification-code", "request_verification_code"],
    ["GET", "/user/info", "get_user_info"],
    ["PUT", "/user/password", "change_password", changePasswordArguments],
    ["POST", "/user/change-password", "change_password", changePasswordArguments],
    ["POST", "/user/logout", "logout"],
    ["POST", "/user/client-log", "send_client_log", ({ body }) => ({
        operation: body.operation,
        success: body.success,
        details: body.details,
        errorMessage: body.error_message,
    })],

    ["GET", "/projects/", "list_projects", ({ body, query, options }) => ({
        projectType: options.type ?? body.type ?? wholeNumber(query.projectType ?? query.type),
    })],
    ["POST", "/projects/", "create_project", ({ body }) => ({ data: body })],
    ["GET", "/projects/:projectId", "get_project", ({ path }) => ({ projectId: path.projectId })],
    ["GET", "/projects/:projectId/status", "get_project_status", ({ path }) => ({ projectId: path.projectId })],
    ["POST", "/projects/:projectId/status", "update_project_status", ({ path, body }) => ({
        projectId: path.projectId,
        status: body.status,
    })],
    ["POST", "/projects/:projectId/fields", "update_project_fields", ({ path, body }) => ({
        projectId: path.projectId,
        fields: body.fields,
    })],
    ["PUT", "/projects/:projectId", "rename_project", ({ path, body }) => ({
        projectId: path.projectId,
        newName: body.name,
    })],
    ["DELETE", "/projects/:projectId", "delete_project", ({ path }) => ({ projectId: path.projectId })],
    ["GET", "/projects/:projectId/glossaries", "get_project_glossaries", ({ path }) => ({
        projectId: path.projectId,
    })],

    ["GET", "/auth/token/stored", "get_auth_token"],
    ["GET", "/system/config", "get_all_config"],
    ["POST", "/system/config", "set_config_batch", ({ body }) => ({ updates: body })],
    ["PUT", "/system/config", "set_config_batch", ({ body }) => ({ updates: body })],
    ["GET", "/system/sample-sync-status", "get_sample_sync_status"],
    ["POST", "/system/log", "log_message"],
    ["GET", "/system/about/version", "get_version"],
    ["GET", "/system/roles", "get_system_roles"],
    ["GET", "/system/download-role-audio*", "download_system_role_audio", ({ query }) => ({
        lang: query.lang ?? "",
        id: query.id ?? "",
    })],

    ["POST", "/system/feedback", "submit_feedback", ({ body }) => ({ data: body })],
    ["POST", "/feedback", "submit_feedback", ({ body }) => ({ data: body })],
    ["POST", "/system/report-error", "report_error", ({ body }) => ({ data: body })],
    ["POST", "/feedback/error", "report_error", ({ body }) => ({ data: body })],
    ["GET", "/system/feedback", "list_feedbacks", listFeedbacksArguments],
    ["GET", "/feedback/list", "list_feedbacks", listFeedbacksArguments],
    ["GET", "/feedback/stats", "get_feedback_stats"],
    ["GET", "/feedback/logs/list", "list_feedback_logs"],
    ["POST", "/feedback/logs/upload", "upload_feedback_log", ({ body }) => ({
        feedbackId: body.feedback_id,
        logFilename: body.log_filename,
    })],
    ["POST", "/feedback/upload/file", "upload_feedback_file", ({ body }) => ({
        feedbackId: body.feedback_id,
        filename: body.filename,
        data: body.data,
        description: body.description ?? "",
    })],
    ["GET", "/system/errors", "list_errors", ({ query }) => ({
        user: query.user ?? null,
        category: query.category ?? null,
        limit: wholeNumber(query.limit) ?? 50,
        offset: wholeNumber(query.offset) ?? 0,
    })],
    ["GET", "/system/errors/:id", "get_error", ({ path }) => ({ errorId: path.id })],

    ["GET", "/user/avatar/presets", "get_avatar_presets"],
    ["PUT", "/user/avatar/current", "set_avatar_current", ({ body }) => ({
        authToken: body.auth_token ?? heldToken(),
        avatarType: body.avatar_type,
        avatarValue: body.avatar_value,
    })],
    ["POST", "/user/avatar/upload", "upload_avatar", ({ body }) => ({
        authToken: body.auth_token ?? heldToken(),
        filePath: body.file_path,
    })],
    ["PUT", "/user/nickname", "update_nickname"],

    ["POST", "/pipeline/start", "start_pipeline", ({ body }) => ({ projectId: body.project_id })],
    ["POST", "/pipeline/cancel", "cancel_pipeline", ({ body }) => ({ projectId: body.project_id })],
    ["POST", "/pipeline/retry", "retry_pipeline_step", ({ body }) => ({
        projectId: body.project_id,
        stepKey: body.step_key ?? "reset",
    })],
    ["POST", "/projects/:projectId/retry", "retry_pipeline_step", ({ path, body }) => ({
        projectId: body.project_id ?? path.projectId,
        stepKey: body.step_key ?? "reset",
    })],

    ["POST", "/editor/translate", "translate_srt", ({ body }) => ({
        inputSrt: body.input_srt,
        outputSrt: body.output_srt,
        sourceLang: body.source_lang ?? body.source_language,
        targetLang: body.target_lang ?? body.target_language,
    })],
    ["GET", "/editor/load/:projectId", "editor_load_srt", ({ path, query }) => ({
        projectId: path.projectId,
        srtType: query.srt_type ?? "source",
    })],
    ["POST", "/editor/save/:projectId", "editor_save_srt", ({ path, query, body }) => ({
        projectId: path.projectId,
        srtType: query.srt_type ?? "target",
        entries: body.entries,
    })],
    ["POST", "/editor/generate_clip/:projectId/:index", "editor_generate_clip", ({ path }) => ({
        projectId: path.projectId,
        index: wholeNumber(path.index),
    })],
    ["POST", "/editor/preload/:projectId", "editor_preload_tts", ({ path }) => ({ projectId: path.projectId })],
    ["POST", "/editor/release_tts", "editor_release_tts", () => ({})],

    ["GET", "/tts/bytedance-voices", "bytedance_voices", () => ({ authToken: heldToken() })],
    ["POST", "/tts/bytedance-preview", "bytedance_preview", ({ body }) => ({
        speaker: body.speaker,
        language: body.language,
        authToken: body.authToken ?? heldToken(),
    })],
    ["GET", "/custom-voice/", "get_custom_voices"],
    ["GET", "/custom-voice/samples", "get_custom_voices"],
    ["GET", "/custom-voice/audio*", "get_custom_voice_audio", ({ query }) => ({
        language: query.lang ?? "",
        name: query.name ?? "",
    })],
    ["POST", "/custom-voice/", "create_custom_voice", ({ body }) => ({
        name: body.name,
        language: body.language,
        sourceFile: body.source_file,
        enabled: body.enabled ?? 1,
    })],
    ["PATCH", "/custom-voice/:language/:name", "toggle_custom_voice", ({ path }) => path],
    ["DELETE", "/custom-voice/:language/:name", "delete_custom_voice", ({ path }) => path],

    ["GET", "/glossaries/", "list_glossaries", languagePairArguments],
    ["POST", "/glossaries/", "create_glossary", ({ body }) => ({ data: body })],
    ["POST", "/glossaries/import", "import_glossary_csv", ({ body }) => ({
        filePath: body.filePath ?? body.file_path,
        name: body.name,
        sourceLang: body.sourceLang ?? body.source_lang,
        targetLang: body.targetLang ?? body.target_lang,
    })],
    ["PUT", "/glossaries/:id", "update_glossary", ({ path, body }) => ({ glossaryId: path.id, data: body })],
    ["DELETE", "/glossaries/:id", "delete_glossary", ({ path }) => ({ glossaryId: path.id })],
    ["POST", "/glossaries/:id/export", "export_glossary_csv", ({ path, body }) => ({
        glossaryId: path.id,
        outputPath: body.outputPath ?? body.output_path,
    })],
    ["GET", "/custom-instructions/", "list_custom_instructions", languagePairArguments],
    ["POST", "/custom-instructions/", "create_custom_instruction", ({ body }) => ({ data: body })],
    ["PUT", "/custom-instructions/:id", "update_custom_instruction", ({ path, body }) => ({
        presetId: path.id,
        data: body,
    })],
    ["DELETE", "/custom-instructions/:id", "delete_custom_instruction", ({ path }) => ({ presetId: path.id })],

    ["POST", "/batch/enqueue", "batch_enqueue", ({ body }) => ({ files: body.files ?? [], config: body.config ?? {} })],
    ["POST", "/batch/start", "batch_start"],
    ["POST", "/batch/cancel", "batch_cancel"],
    ["POST", "/batch/clear", "batch_clear_finished"],
    ["GET", "/batch/queue", "batch_get_queue"],
    ["DELETE", "/batch/items/:id", "batch_remove_item", ({ path }) => ({ itemId: path.id })],
    ["POST", "/batch/items/:id/retry", "batch_retry_item", ({ path }) => ({ itemId: path.id })],
];

function resetPasswordArguments({ body }) {
    return { email: body.email, code: body.code, newPassword: body.new_password };
}

function changePasswordArguments({ body }) {
    return { oldPassword: body.old_password, newPassword: body.new_password };
}

function listFeedbacksArguments({ query }) {
    return {
        page: wholeNumber(query.page) ?? 1,
        limit: wholeNumber(query.limit) ?? 20,
        filterType: query.type ?? null,
        status: query.status ?? null,
        priority: query.priority ?? null,
        sort: query.sort ?? "created_at",
        order: query.order ?? "desc",
    };
}

function languagePairArguments({ query }) {
    return { sourceLang: query.source_lang, targetLang: query.target_lang };
}

function heldToken() {
    return api.token ?? "";
}

// Null for a text that is no whole number, as if it were missing.
function wholeNumber(text) {
    const number = Number.parseInt(text, 10);
    return Number.isNaN(number) ? null : number;
}

const API_PATTERNS = API_ROUTES.map(([, path]) => {
    const pattern = path
        .replace(/:projectId/g, "(?<projectId>[A-Za-z0-9_-]+)")
        .replace(/:(\w+)/g, "(?<$1>[^/]+)")
        .replace("*", ".*");
    return new RegExp(`^${pattern}$`);
});

const SECRET_KEYS = new Set([
    "password", "newPassword", "oldPassword", "currentPassword", "code", "verificationCode",
    "token", "authToken", "accessToken", "refreshToken",
]);

const LOGGED_LENGTH = 200;

// A copy for the log, without passwords, codes and tokens. It holds no more than can show.
function redact(value) {
    if (typeof value === "string") return value.slice(0, LOGGED_LENGTH);
    if (Array.isArray(value)) return value.slice(0, LOGGED_LENGTH).map(redact);
    if (Object.prototype.toString.call(value) !== "[object Object]") return value;
    return Object.fromEntries(
        Object.entries(value).map(([key, member]) => [key, SECRET_KEYS.has(key) ? "***" : redact(member)]),
    );
}

function loggable(value) {
    try {
        return JSON.stringify(redact(value) ?? null).slice(0, LOGGED_LENGTH);
    } catch {
        return "[unloggable]";
    }
}

const CREDENTIAL_PATHS = /^\/(user|auth)\/(login|register|reset-password)$/;
const CREDENTIAL_COMMANDS = ["login", "register", "reset_password"];

class ApiClient {
    constructor() {
        // In the program the native side keeps the token; a second copy here could be read by any script.
        if (host.present()) localStorage.removeItem("auth_token");
        this.token = host.present() ? null : localStorage.getItem("auth_token");
        this.avatar = avatarApi;
        this._expiring = false;
    }

    get(path, options) {
        return this.request("GET", path, null, options);
    }

    post(path, body, options) {
        return this.request("POST", path, body, options);
    }

    put(path, body) {
        return this.request("PUT", path, body);
    }

    patch(path, body) {
        return this.request("PATCH", path, body);
    }

    delete(path) {
        return this.request("DELETE", path);
    }

    async request(method, path, body = null, options = {}) {
        if (!host.present()) return requestDevelopmentService(method, path, body);
        const call = this.routeToCommand(method, path, body, options);
        if (!call) throw new Error(`No command answers ${method} ${path}`);
        return this._invoke(call.command, call.args);
    }

    // {command, args}, or null when no row of the table fits.
    routeToCommand(method, pathAndQuery, body = null, options = {}) {
        const [path, queryText = ""] = pathAndQuery.split("?");
        const index = API_ROUTES.findIndex((row, place) => row[0] === method && API_PATTERNS[place].test(path));
        if (index < 0) return null;
        const [, , command, makeArguments] = API_ROUTES[index];
        const segments = Object.entries(API_PATTERNS[index].exec(path).groups ?? {});
        const parts = {
            path: Object.fromEntries(segments.map(([name, text]) => [name, decodeURIComponent(text)])),
            query: Object.fromEntries(new URLSearchParams(queryText)),
            body: body ?? {},
            options,
        };
        return { command, args: makeArguments ? makeArguments(parts) : parts.body };
    }

    isCredentialCall(path) {
        return CREDENTIAL_PATHS.test(path.split("?")[0]);
    }

    // What concerns the account that is signed in now. Once it no longer is, the answer never comes, as with whileOpen().
    async whileSignedIn(promise) {
        const { token } = this;
        try {
            return await promise;
        } finally {
            if (token !== this.token) await new Promise(() => {});
        }
    }

    // Without a token a refusal only means that this one call had no credentials.
    isSessionExpiry(text, status, isCredentialCall) {
        if (isCredentialCall || !this.token) return false;
        return status === 401 || /not logged in|未登录/i.test(text);
    }

    async restoreToken() {
        if (!host.present()) return Boolean(this.token);
        try {
            this.setToken((await this.get("/auth/token/stored")) || null);
        } catch (error) {
            console.warn("[API] The sign-in could not be restored:", error.message);
        }
        return Boolean(this.token);
    }

    setToken(token) {
        this.token = token;
        if (token) localStorage.setItem("has_account", "1");
        if (host.present()) return;
        if (token) localStorage.setItem("auth_token", token);
        else localStorage.removeItem("auth_token");
    }

    clearToken() {
        this.setToken(null);
    }

    // The account record, or null for somebody who is not signed in.
    async getUserInfo() {
        for (let attempt = 1; this.token; attempt++) {
            try {
                return await this.get("/user/info");
            } catch (error) {
                if (!this.token) break; // the sign-in had expired
                if (attempt === 2) {
                    showError(t("Failed to load user info"), "auth", { error });
                    break;
                }
                await sleep(1500);
            }
        }
        return null;
    }

    // Where a picture or text of the program or, for uploaded pictures, of the maker's service lies.
    staticUrl(path) {
        if (!host.present()) return path;
        if (path.startsWith("/static/avatars/custom/")) return serviceAddress() + path;
        return path.replace(/^\/static\//, "/");
    }

    async _invoke(command, args) {
        const isQuiet = command === "log_message"; // or the log would feed itself
        const { token } = this;
        if (!isQuiet) console.debug(`[API] invoke ${command}`, loggable(args));
        try {
            const answer = await host.invoke(command, args);
            const shown = command === "get_auth_token" ? "***" : loggable(answer);
            if (!isQuiet) console.debug(`[API] invoke ${command} OK`, shown);
            return answer;
        } catch (failure) {
            const error = apiError(failure);
            const report = isExpectedError(error) ? console.warn : console.error;
            report(`[API] ${command} failed:`, error.message);
            // A late refusal of somebody who has signed out says nothing about the one who is signed in by now.
            this._handleFailure(error, token !== this.token || CREDENTIAL_COMMANDS.includes(command));
            throw error;
        }
    }

    _handleFailure(error, isCredentialCall) {
        const text = error.service_words ?? error.message;
        if (this.isSessionExpiry(text, error.status, isCredentialCall)) this._expireSession(error);
        else if (error.status === 500 && !isCredentialCall) {
            window.autoErrorCollector.handleError({
                type: "http_500",
                message: error.message,
                timestamp: new Date().toISOString(),
            });
        }
    }

    _expireSession(error) {
        if (this._expiring) return;
        this._expiring = true;
        forgetUser();
        showError(t("Session expired, please log in again"), "auth", { level: "modal", error, detail: "" });
        setTimeout(() => {
            comeBackAfterLogin();
            router.navigate("/login");
            this._expiring = false;
        }, 50);
    }
}

// The error that callers get. `_shownToUser` tells the error collector that a caller deals with it; `service_words` is
// what the service wrote for the user.
function apiError(failure) {
    const text = typeof failure === "string" ? failure : (failure?.message ?? String(failure));
    const refusal = /^Backend error \((\d+)\): (.*)$/s.exec(text);
    if (refusal) return serviceError(Number(refusal[1]), serviceAnswer(refusal[2]));
    const code = /\[([A-Z_][A-Z0-9_]*)\]/.exec(text)?.[1] ?? /^ERR_\S+/.exec(text)?.[0];
    return Object.assign(new Error(text), { _shownToUser: true, error_code: code });
}

const serviceWords = new Set();

function serviceError(status, { error_code: code, error: words, message }) {
    const isCode = (text) => /^ERR_[A-Z0-9_]+$/.test(text);
    const error = new Error(`Backend error (${status}) ${[code, words].find(isCode) ?? ""}`.trim());
    const service_words = [words, message].find((each) => typeof each === "string" && each && !isCode(each));
    if (service_words) serviceWords.add(service_words);
    return Object.assign(error, { _shownToUser: true, status, error_code: code ?? words, service_words });
}

// What the user is told, for the log.
function withoutServiceWords(text) {
    return [...serviceWords].reduce((rest, words) => rest.replaceAll(words, "…"), String(text));
}

function serviceAnswer(body) {
    try {
        return JSON.parse(body) ?? {};
    } catch {
        return {};
    }
}

const avatarApi = {
    lastChoice: Promise.resolve(),
    async getPresets() {
        try {
            return (await api.get("/user/avatar/presets")).presets ?? [];
        } catch {
            return [];
        }
    },
    async getCurrent() {
        return avatarOf((await api.getUserInfo())?.user_info?.avatar);
    },
    // One after another, so that the last choice is the one that stays.
    setCurrent(type, value) {
        const isStored = this.lastChoice.then(() =>
            api.put("/user/avatar/current", { avatar_type: type, avatar_value: value }),
        );
        this.lastChoice = isStored.catch(() => {});
        return isStored;
    },
    upload(filePath) {
        return api.post("/user/avatar/upload", { file_path: filePath });
    },
    getAvatarUrl(type, value, isThumbnail) {
        if (!type || !value) return null;
        if (type === "custom") return api.staticUrl(value);
        return api.staticUrl(`/static/avatars/${isThumbnail ? "thumbnails/" : ""}${value}`);
    },
};

// {type, value} of the text in an account record.
function avatarOf(value) {
    if (!value) return { type: null, value: null };
    return { type: value.startsWith("/static/avatars/custom/") ? "custom" : "preset", value };
}

function serviceAddress() {
    return (window._settingsData?.backend_url ?? "").replace(/^http:/, "https:").replace(/\/$/, "");
}

const api = new ApiClient();
