// Every page: its address, the function that draws it and its entry in the sidebar.

const ROUTES = [
    // page: the title in the header; nav: the sidebar link that is lit; flag: the setting that switches the page on;
    // layout: "window" for a page that takes the whole window, "account" for one in place of the frame
    { path: "/login", render: "renderLogin", layout: "account" },
    { path: "/register", render: "renderRegister", layout: "account" },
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
    { path: "/pipeline/:id", render: "renderPipeline", page: "Pipeline", nav: "expert", layout: "window" },
    { path: "/preview/:id", render: "renderPreview", page: "Video Preview", layout: "window" },
    { path: "/editor/:id", render: "renderEditor", page: "Subtitle Editor", nav: "expert", layout: "window" },
    { path: "/review/:id", redirect: "/editor/", nav: "expert" },
    { path: "/settings", render: "renderSettings", page: "Settings", nav: "settings" },
    { path: "/custom-voice", render: "renderCustomVoice", page: "Voice Roles", nav: "custom-voice" },
    { path: "/custom-voice/new", render: "renderCustomVoiceNew", page: "New Voice Role", nav: "custom-voice" },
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
    { path: "/tool-subtitle/:id", render: "renderToolSubtitleEditor", page: "Subtitle Removal", layout: "window" },
    { path: "/about", render: "renderAbout", page: "About" },
    { path: "/privacy", render: "renderPrivacy", page: "Privacy Policy" },
    { path: "/terms", render: "renderTerms", page: "Terms of Service" },
    { path: "/errors", render: "renderErrors", page: "Error Logs" },
    { path: "/feedback-admin", render: "renderFeedbackAdmin", page: "Feedback Management" },
    {
        path: "/glossaries", render: "renderAdvancedTranslation",
        page: "Advanced Translation", nav: "advanced-translation",
    },
    {
        path: "/advanced-translation", render: "renderAdvancedTranslation",
        page: "Advanced Translation", nav: "advanced-translation",
    },
];

// What modules leave behind ends through these functions of theirs before any page opens. A new page needs none:
// what it starts ends with its signal.
const TEARDOWNS = [
    stopAllPreviews,
    stopVoicePreview,
    closeCharVoiceModal,
    _detachProgressChannel,
    clearProjectsRefreshInterval,
    _batchStopPolling,
    _cleanupEditorVideos,
    _cleanupPreviewVideos,
];

function tearDownPages() {
    for (const end of TEARDOWNS) {
        try {
            end();
        } catch (error) {
            console.error(`[Router] ${end.name} failed:`, error);
        }
    }
}

function isPageOpen(route) {
    return !route.flag || window._settingsData?.[route.flag] === true;
}

function openRoute(route, params) {
    if (!isPageOpen(route)) return router.navigate("/");
    if (route.redirect) return router.navigate(route.redirect + params[0]);
    tearDownPages();
    beginPage(route);
    updateActiveNav();
    if (route.hasUserArea) refreshUserArea();
    // Here the voice engine is no longer needed.
    if (["/", "/subtitle", "/remix"].includes(route.path)) releaseTtsModel();
    return window[route.render](...(route.args ?? [params]));
}

for (const route of ROUTES) router.on(route.path, (params) => openRoute(route, params));

// The links in the sidebar: those whose page is switched on, with the shown page's lit.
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
