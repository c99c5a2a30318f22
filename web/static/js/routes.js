// Every page: its address, the function that draws it and its entry in the sidebar.
// A page whose script is not part of the program yet has no entry, and its address shows the start page.

const ROUTES = [
    // page: the title in the header; nav: the sidebar link that is lit; flag: the setting that switches the page on
    { path: "/login", render: "renderLogin" },
    { path: "/register", render: "renderRegister" },
    {
        path: "/", render: "renderProjects", args: [1],
        page: "Expert Video Translation", nav: "expert", hasUserArea: true,
    },
    {
        path: "/quick", render: "renderProjects", args: [2],
        page: "Quick Video Translation", nav: "quick", hasUserArea: true,
    },
    {
        path: "/subtitle", render: "renderProjects", args: [3],
        page: "Video Subtitle", nav: "subtitle", flag: "enable_video_subtitle", hasUserArea: true,
    },
    {
        path: "/remix", render: "renderProjects", args: [4],
        page: "Video Dub", nav: "remix", flag: "enable_video_dub", hasUserArea: true,
    },
    { path: "/pipeline/:id", render: "renderPipeline", nav: "expert" },
    { path: "/preview/:id", render: "renderPreview" },
    { path: "/editor/:id", render: "renderEditor", nav: "expert" },
    { path: "/review/:id", redirect: "/editor/", nav: "expert" },
    { path: "/settings", render: "renderSettings", page: "Settings", nav: "settings" },
    { path: "/custom-voice", render: "renderCustomVoice", page: "Voice Roles", nav: "custom-voice" },
    { path: "/custom-voice/new", render: "renderCustomVoiceNew", nav: "custom-voice" },
    {
        path: "/video-download", render: "renderVideoTools", args: ["download"],
        page: "Video Download", nav: "video-download", flag: "enable_video_download",
    },
    {
        path: "/image-watermark", render: "renderVideoTools", args: ["image-watermark"],
        page: "Image Watermark Removal", nav: "image-watermark",
    },
    {
        path: "/video-watermark", render: "renderVideoTools", args: ["video-watermark"],
        page: "Video Watermark Removal", nav: "video-watermark",
    },
    {
        path: "/subtitle-remove", render: "renderVideoTools", args: ["subtitle-remove"],
        page: "Subtitle Removal", nav: "subtitle-remove", flag: "enable_subtitle_remove",
    },
    { path: "/tool-subtitle/:id", render: "renderToolSubtitleEditor" },
    { path: "/about", render: "renderAbout" },
    { path: "/privacy", render: "renderPrivacy" },
    { path: "/terms", render: "renderTerms" },
    { path: "/errors", render: "renderErrors" },
    { path: "/feedback-admin", render: "renderFeedbackAdmin", page: "Feedback Management" },
    { path: "/glossaries", render: "renderAdvancedTranslation", nav: "advanced-translation" },
    { path: "/advanced-translation", render: "renderAdvancedTranslation", nav: "advanced-translation" },
];

const FULL_SCREEN_PATH = /^\/(editor|review|preview|pipeline|tool-subtitle)\//;

// What pages leave behind, by the global that ends it: a function to call, or a listener's or an observer's end.
// Each runs before the next page is drawn, unless that page is one of those that go on using it.
const TEARDOWNS = [
    ["exitFullScreen", FULL_SCREEN_PATH],
    ["stopAllPreviews"],
    ["stopVoicePreview"],
    ["closeCharVoiceModal"],
    ["saveTranslationAids"],
    ["_detachProgressChannel", /^\/pipeline\//],
    ["clearProjectsRefreshInterval"],
    ["_batchStopPolling"],
    ["_unregisterEditorShortcuts", /^\/editor\//],
    ["_cleanupEditorVideos", /^\/editor\//],
    ["_toolSrCleanup", /^\/tool-subtitle\//],
    ["_cleanupPreviewVideos", /^\/preview\//],
    ["_vt_stopRefresh"],
    ["_vtProgressUnlisten"],
    ["_vt_canvasResizeObserver"],
    ["_srCleanup"],
    ["_wmProgressUnlisten"],
    ["_srProgressUnlisten"],
];
// These are functions that a page stores when it begins to listen; they end one listening only.
const ENDED_ONCE = ["_vtProgressUnlisten", "_vt_canvasResizeObserver", "_wmProgressUnlisten", "_srProgressUnlisten"];

function tearDownPages(path) {
    for (const [name, staysFor] of TEARDOWNS) {
        const end = window[name];
        if (!end || staysFor?.test(path)) continue;
        try {
            if (end.disconnect) end.disconnect();
            else end();
        } catch (error) {
            console.error(`[Router] ${name} failed:`, error);
        }
        if (ENDED_ONCE.includes(name)) window[name] = null;
    }
    // The project lists are where the voice engine is no longer needed.
    if (["/", "/subtitle", "/remix"].includes(path)) window.releaseTtsModel?.();
}

function isPageThere(route) {
    return Boolean(route.redirect || window[route.render]);
}

function isPageOpen(route) {
    return isPageThere(route) && (!route.flag || window._settingsData?.[route.flag] === true);
}

function openPage(route, params) {
    if (!isPageOpen(route)) return leaveClosedPage(route, params);
    if (route.redirect) return router.navigate(route.redirect + params[0]);
    if (route.page) {
        showNav();
        setPageName(t(route.page));
    }
    if (route.hasUserArea) refreshUserArea();
    return window[route.render](...(route.args ?? [params]));
}

function leaveClosedPage(route, [projectId] = []) {
    if (/^\/(editor|preview)\//.test(route.path)) return router.navigate(`/pipeline/${projectId}`);
    const start = ROUTES.find((each) => each.nav && !each.path.includes(":") && isPageOpen(each));
    if (start && start !== route) return router.navigate(start.path);
    return undefined;
}

for (const route of ROUTES) router.on(route.path, (params) => openPage(route, params));
router.beforeRender = tearDownPages;
router.afterRender = updateActiveNav;

// The links in the sidebar: those whose page is there and switched on, with the shown page's lit.
function updateActiveNav() {
    const path = router.path();
    const current = router.match(path)?.path;
    const lit = ROUTES.find((route) => route.path === current)?.nav;
    for (const link of document.querySelectorAll(".sidebar-link")) {
        const isActive = link.dataset.nav === lit;
        link.classList.toggle("active", isActive);
        if (isActive) link.setAttribute("aria-current", "page");
        else link.removeAttribute("aria-current");
    }
}

// The address may stay the same while something else shows, such as the form for a new project.
document.getElementById("sidebar").addEventListener("click", (event) => {
    const link = event.target.closest(".sidebar-link");
    if (!link) return;
    event.preventDefault();
    router.navigate(link.hash.slice(1));
});

function updateSidebar() {
    for (const link of document.querySelectorAll(".sidebar-link")) {
        const route = ROUTES.find((each) => `#${each.path}` === link.getAttribute("href"));
        link.hidden = !isPageOpen(route);
    }
}

// The settings page calls this when a switch has changed.
function _applyExperimentalFeatures() {
    updateSidebar();
}
