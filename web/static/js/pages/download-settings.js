// The part of the settings page for downloads: the proxy, the cookies that sites get to see, signing in to them.

// In the order of the native list: key, label, icon.
const COOKIE_SITES = [
    ["douyin", "Douyin", "key"],
    ["tiktok", "TikTok", "music"],
    ["instagram", "Instagram", "camera"],
    ["twitter", "X", "x"],
    ["facebook", "Facebook", "book"],
];
const COOKIE_BROWSERS = ["Chrome", "Firefox", "Edge", "Opera", "Brave"];
const COOKIE_POLL_MS = 250;
const COOKIE_PATIENCE_MS = 2000;

const DOWNLOAD_SETTINGS_ACTIONS = {
    saveDownloads: () => void saveDownloadSettings(), // at once, also while another change is being saved
    readDownloads: showDownloadSettings,
    browseCookies: browseCookieFile,
    siteLogin: ({ dataset }) => startCookieLogin(dataset.site),
    siteLogout: ({ dataset }) => clearCookieLogin(dataset.site),
    openCookieFolder,
};

let downloadSettings = null; // the whole record as the fields last said it

// Damaged ones are shown as if nothing were set; the next save mends them.
async function loadDownloadSettings() {
    return host.invoke("get_download_settings").catch((error) => {
        if (errorCodeOf(error) !== "ERR_SETTINGS_LOAD_FAILED") throw error;
        console.warn("[Settings] Download settings not read:", error);
        return { download_path: "", proxy: { enabled: false }, theme: "system", auto_check_update: true };
    });
}

async function showDownloadSettings() {
    try {
        downloadSettings = await whileOpen(loadDownloadSettings());
    } catch (error) {
        // Without fields, nothing is written over what is stored.
        fill(document.getElementById("downloadSettings"), html`
            <p class="text-error" role="alert">${displayError(error, t("ERR_SETTINGS_LOAD_FAILED"))}</p>
            <button type="button" class="btn btn-secondary" data-action="readDownloads">${t("Retry")}</button>`);
        return;
    }
    const { proxy, cookies_source: source } = downloadSettings;
    const browsers = new Set([...COOKIE_BROWSERS.map((name) => name.toLowerCase()), source?.browser ?? "chrome"]);
    const saves = html`data-action="saveDownloads"`;
    fill(document.getElementById("downloadSettings"), [
        settingsCard("Proxy", html`
            ${checkField({ id: "proxyEnabled", label: t("Enable Proxy"), isOn: proxy.enabled, attributes: saves })}
            <div id="proxyFields">
                ${textField({
                    id: "httpProxy", label: t("HTTP Proxy"), value: proxy.http_proxy ?? "",
                    placeholder: "http://host:port", attributes: saves,
                })}
                ${textField({
                    id: "socksProxy", label: t("SOCKS Proxy"), value: proxy.socks_proxy ?? "",
                    placeholder: "socks5://host:port", attributes: saves,
                })}
            </div>`),
        settingsCard("Cookies Configuration", html`
            ${selectField({
                id: "cookiesSource", label: t("Cookies Source"), value: source?.type ?? "none", attributes: saves,
                choices: translated([["none", "None"], ["browser", "From Browser"], ["file", "From File"]]),
            })}
            <div id="cookiesFrom-browser">
                ${selectField({
                    id: "cookiesBrowser", label: t("Browser"), value: source?.browser ?? "chrome", attributes: saves,
                    choices: [...browsers].map((name) => [name, name.charAt(0).toUpperCase() + name.slice(1)]),
                })}
            </div>
            <div id="cookiesFrom-file">
                ${textField({
                    id: "cookiesPath", label: t("Cookies File Path"), value: source?.path ?? "",
                    placeholder: "/path/to/cookies.txt", attributes: saves,
                    beside: html`
                        <button type="button" class="btn btn-secondary" data-action="browseCookies">${t("Browse")}</button>`,
                })}
            </div>`, "Used to bypass anti-bot detection on platforms like YouTube"),
        settingsCard("Quick Login", html`
            <div id="cookieSites">${COOKIE_SITES.map(cookieSiteRow)}</div>
            <button type="button" class="btn btn-secondary btn-sm" data-action="openCookieFolder">${t("Open Folder")}</button>
            <p class="form-help">${t("Logging out deletes this platform's saved cookies and browser login. Cookie files are kept in the app's data folder.")}</p>`,
        "Open an embedded browser to login and extract cookies automatically"),
    ]);
    showDependentFields();
    downloadSettings = typedDownloadSettings(); // so that only what the user changes makes a difference
    await showCookieStatus();
}

function cookieSiteRow([site, label, picture]) {
    const button = (action, words) => html`
        <button type="button" class="btn btn-secondary btn-sm" data-action="${action}" data-site="${site}"
            ${action === "siteLogout" ? "disabled" : ""} aria-label="${t(words)}: ${t(label)}">${t(words)}</button>`;
    return html`
        <div class="cookie-site" data-site="${site}">
            ${icon(picture, 16)}<span class="cookie-site__name">${t(label)}</span>
            <span class="text-muted" role="status">${t("Not logged in")}</span>
            ${button("siteLogin", "Login")}${button("siteLogout", "Logout")}
        </div>`;
}

function showDependentFields() {
    const value = (id) => document.getElementById(id);
    value("proxyFields").hidden = !value("proxyEnabled").checked;
    for (const kind of ["browser", "file"]) value(`cookiesFrom-${kind}`).hidden = value("cookiesSource").value !== kind;
}

function typedDownloadSettings() {
    const value = (id) => document.getElementById(id).value.trim();
    const path = value("cookiesPath");
    const sources = {
        browser: { type: "browser", browser: value("cookiesBrowser") },
        file: path ? { type: "file", path } : downloadSettings.cookies_source, // the file comes next
    };
    return {
        ...downloadSettings,
        proxy: {
            enabled: document.getElementById("proxyEnabled").checked,
            http_proxy: value("httpProxy") || null,
            socks_proxy: value("socksProxy") || null,
        },
        cookies_source: sources[value("cookiesSource")] ?? null,
    };
}

async function saveDownloadSettings() {
    if (!document.getElementById("proxyEnabled")) return; // not drawn
    showDependentFields();
    const settings = typedDownloadSettings();
    const before = downloadSettings;
    if (JSON.stringify(settings) === JSON.stringify(downloadSettings)) return;
    downloadSettings = settings;
    try {
        await host.invoke("save_download_settings", { settings });
        toast(t("Settings saved"));
    } catch (error) {
        if (downloadSettings === settings) downloadSettings = before; // the next save, or leaving, tries again
        toast(displayError(error, t("Failed to save settings")), "error");
    }
}

async function browseCookieFile() {
    const file = await host.invoke("plugin:dialog|open", { title: t("Cookies File Path") });
    const field = document.getElementById("cookiesPath");
    if (!file || !field) return; // the user may have gone elsewhere
    field.value = file;
    await saveDownloadSettings();
}

// --- Signing in to the sites ---

async function showCookieStatus() {
    const report = await whileOpen(host.invoke("get_cookie_status").catch((error) => {
        console.warn("[Settings] Cookie status not read:", error);
        return null;
    }));
    for (const site of report?.platforms ?? []) {
        const row = cookieSite(site.platform);
        if (!row) continue;
        row.querySelector("[role=status]").textContent = site.logged_in ? t("Logged in") : t("Not logged in");
        row.querySelector("[data-action=siteLogout]").disabled = !site.logged_in;
    }
    return report;
}

function cookieSite(site) {
    return document.querySelector(`.cookie-site[data-site="${site}"]`);
}

// One at a time: there is one window for it.
async function withCookieSite(site, words, work) {
    const group = document.getElementById("cookieSites");
    group.inert = true;
    cookieSite(site).querySelector("[role=status]").textContent = t(words);
    try {
        await work();
    } finally {
        group.inert = false;
    }
    // Signing in may take minutes and changes where cookies come from: also for the page that was opened meanwhile, or
    // its next save would write the old source back.
    if (document.getElementById("downloadSettings")) await showDownloadSettings();
}

async function startCookieLogin(site) {
    await withCookieSite(site, "Logging in...", async () => {
        try {
            await host.invoke("start_cookie_login", { platform: site });
            toast(t("Logged in"));
        } catch (error) {
            toast(displayError(error, t("Login failed")), "error");
        }
    });
}

async function clearCookieLogin(site) {
    const question = t("Log out of this platform and delete its saved cookies? Downloads will no longer include cookies for it.");
    if (!(await showConfirm(question, { type: "danger", confirmText: t("Logout") }))) return;
    await withCookieSite(site, "Logging out...", async () => {
        try {
            await host.invoke("clear_cookie_login", { platform: site });
            await untilLoggedOut(site);
            toast(t("Logged out"));
        } catch (error) {
            toast(displayError(error, t("Logout failed")), "error");
        }
    });
}

// The web view forgets its cookies a moment later.
async function untilLoggedOut(site) {
    for (let waited = 0; waited < COOKIE_PATIENCE_MS; waited += COOKIE_POLL_MS) {
        const { platforms } = await host.invoke("get_cookie_status");
        if (!platforms.find(({ platform }) => platform === site).logged_in) return;
        await sleep(COOKIE_POLL_MS);
    }
    console.warn("[Settings] The sign-out takes long:", site);
}

async function openCookieFolder() {
    try {
        await NativeBridge.openDirectory((await host.invoke("get_cookie_status")).config_dir);
    } catch (error) {
        toast(displayError(error, t("Open failed")), "error");
    }
}
