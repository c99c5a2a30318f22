// The frame around the pages, and what happens when the program starts.

let APP_VERSION = "";
let APP_GIT_COMMIT = "";
let APP_BUILD_TIME = "";
window._pendingNewProject = false;

function showNav() {
    exitFullScreen();
    const signIn = document.getElementById("auth-container");
    signIn.replaceChildren();
    signIn.hidden = true;
    document.getElementById("app-layout").hidden = false;
    updateSidebar();
}

function hideNav() {
    document.getElementById("app-layout").hidden = true;
    document.getElementById("auth-container").hidden = false;
}

function setPageName(name) {
    document.getElementById("pageName").textContent = name;
    currentPage.root?.setAttribute("aria-label", name);
}

// Opens the new-project form, which lives on the project lists, with the path of a video or empty. One that is open
// already takes the video.
function requestNewProject(videoPath = null) {
    if (document.getElementById("newProjectForm")) {
        showSourcePath(videoPath);
        return;
    }
    window._pendingNewProjectFile = videoPath; // the form takes it
    if (document.querySelector(".projects-page")) {
        showNewProjectForm();
    } else {
        window._pendingNewProject = true; // the list opens the form once it is drawn
        router.navigate("/");
    }
}

// "lumastra://editor/42" shows the page "/editor/42".
function openDeepLink(address) {
    try {
        const { protocol, host: first, pathname } = new URL(address);
        const path = (first + pathname).replace(/^\/+/, "");
        if (protocol === "lumastra:" && path) router.navigate(`/${path}`);
    } catch (error) {
        console.warn("[DeepLink] Not an address:", address, error);
    }
}

async function loadVersion() {
    try {
        const { version, git_commit, build_time } = await api.get("/system/about/version");
        [APP_VERSION, APP_GIT_COMMIT, APP_BUILD_TIME] = [version, git_commit, build_time];
    } catch (error) {
        console.warn("[Startup] The version is not known:", error.message);
    }
}

async function loadUser() {
    const info = await api.whileSignedIn(api.getUserInfo());
    if (!info) return;
    const { email, nickname, avatar } = info.user_info ?? {};
    const address = email || info.email || localStorage.getItem("user_email") || "";
    setState("user", { email: address, nickname: nickname ?? "" });
    localStorage.setItem("user_email", address);
    initUserAvatar(avatar ? avatarOf(avatar) : null);
}

// The samples of the built-in voices are fetched in the background after the start.
async function waitForVoiceSamples() {
    for (let poll = 0; poll < 30; poll++) {
        const answer = await api.get("/system/sample-sync-status").catch(() => null);
        if (["done", "failed"].includes(answer?.status)) return;
        await sleep(500);
    }
}

function showProjectSkeleton() {
    fill(document.getElementById("app"), html`
        <div class="page">
            <h2 class="page-title page-header">${t("My Projects")}</h2>
            <div class="skeleton-grid">${Array(3).fill(html`<div class="skeleton"></div>`)}</div>
        </div>`);
}

async function startApp() {
    const begin = performance.now();
    const step = (name) => console.info(`[Startup +${Math.round(performance.now() - begin)}ms] ${name}`);

    fillIcons(document);
    attachErrorPanel();
    await loadVersion();
    step("version");
    await api.restoreToken();
    step("sign-in");
    await loadSettingsData();
    const wereReset = window._settingsData.settings_were_reset === true;
    initThemeFollowing();
    step("settings and looks");
    await I18N.init();
    document.getElementById("app-layout").classList.remove("app-layout--starting");
    step("language");

    updateSidebar();
    showProjectSkeleton();
    attachNotices();
    attachUserArea();
    if (api.token) loadUser();
    refreshUserArea();
    attachAnnouncements();
    window.autoErrorCollector.start(window._settingsData);
    window.errorRecovery.offerRecovery();
    host.listen("deep-link-received", ({ payload }) => openDeepLink(payload));
    if (wereReset) toast(t("The settings could not be read, so they are back at their defaults."), "warning");
    router.init();
    step("first page");
    if (api.token) waitForVoiceSamples();
    loadSystemRoles(); // whose names many pages show
}

document.addEventListener("DOMContentLoaded", () => {
    startApp().catch((error) => {
        console.error("[Startup]", error);
        document.getElementById("app-layout").classList.remove("app-layout--starting");
        fill(document.getElementById("app"), html`
            <div class="error-box" role="alert">
                ${failureDetails(t("Startup Error"), error)}
                <p class="error-box__actions"><a class="btn btn-primary" href="index.html">${t("Retry")}</a></p>
            </div>`);
    });
});
