// In a plain browser, while the pages are being worked on, a development service answers their calls over HTTP.
// The program never comes here.

const DEVELOPMENT_PATHS = {
    "/auth/login": "/login",
    "/user/login": "/login",
    "/auth/register": "/register",
    "/user/register": "/register",
    "/auth/request-verification-code": "/send-verification-code",
    "/user/request-verification-code": "/send-verification-code",
    "/auth/reset-password": "/reset-password",
    "/user/reset-password": "/reset-password",
    "/user/change-password": "/change_password",
    "/user/password": "/change_password",
    "/user/logout": "/logout",
};

async function requestDevelopmentService(method, path, body) {
    const [name, query] = path.split("?");
    const address = `/api${DEVELOPMENT_PATHS[name] ?? name}${query ? `?${query}` : ""}`;
    const headers = {};
    if (api.token) headers.Authorization = `Bearer ${api.token}`;
    if (body) headers["Content-Type"] = "application/json";
    const response = await fetch(address, {
        method,
        headers,
        body: body ? JSON.stringify(body) : undefined,
        cache: "no-store",
    });
    const text = await response.text();
    if (!response.ok) {
        const error = developmentServiceError(response, text);
        api._handleFailure(error, api.isCredentialCall(path));
        throw error;
    }
    try {
        return JSON.parse(text);
    } catch (error) {
        throw Object.assign(new Error(`JSON parse error: ${error.message} (status: ${response.status})`), {
            status: response.status,
        });
    }
}

function developmentServiceError(response, text) {
    const found = { status: response.status, _shownToUser: true };
    let answer;
    try {
        answer = JSON.parse(text);
    } catch {
        return Object.assign(new Error(`HTTP ${response.status}: ${text || response.statusText}`), found);
    }
    if (answer.code === "ERR_SERVER_ERROR") return Object.assign(new Error("server_error"), found);
    const code = answer.error_code ?? (/^ERR_/.test(answer.error) ? answer.error : undefined);
    if (!code) {
        return Object.assign(new Error(answer.error ?? answer.detail ?? answer.message ?? text), found);
    }
    const { success, error_code, message_code, error, ...context } = answer;
    const message = t(hasText(code) ? code : "An error occurred, please try again");
    return Object.assign(new Error(message), found, { error_code: code, context });
}
