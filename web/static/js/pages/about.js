// What this program is: version, build, the links to its terms.

function renderAbout() {
    const row = (name, label) => html`<tr><th>${t(label)}</th><td data-about="${name}">--</td></tr>`;
    const { root } = showPage(html`
        <div class="page about-page">
            ${settingsBackLink()}
            <section class="card">
                <div class="about-page__head">
                    ${ICONS.aboutLogo}
                    <h2 class="page-title">Lumastra</h2>
                    <p data-about="headline">${t("Loading...")}</p>
                    <p class="text-muted" data-about="copyright"></p>
                    <p class="about-page__links">
                        <a class="link" href="#/privacy">${t("Privacy Policy")}</a>
                        <a class="link" href="#/terms">${t("Terms of Service")}</a>
                    </p>
                </div>
                <h3 class="card__title">${t("System Information")}</h3>
                <table class="data-table selectable">
                    ${row("app_name", "Application Name")}
                    ${row("version", "Version Number")}
                    ${row("git_commit", "Git Commit")}
                    ${row("build_time", "Build Time")}
                    ${row("platform", "Platform")}
                    ${row("compute_device", "Models run on")}
                    <tr><th>${t("Rendering Engine")}</th><td>${renderingEngine()}</td></tr>
                </table>
                <div id="performance" hidden></div>
            </section>
        </div>`);
    fillVersion(root);
    if (host.present()) showPerformance(root.querySelector("#performance"));
}

function settingsBackLink() {
    return html`<a class="back-link" href="#/settings">${icon("chevronLeft", 16)}${t("Settings")}</a>`;
}

function renderingEngine() {
    const agent = navigator.userAgent;
    if (agent.includes("Firefox")) return "Gecko";
    if (agent.includes("Chrome")) return agent.includes("Edg") ? "Edge WebView2" : "Chromium";
    return agent.includes("AppleWebKit") ? "WebKit" : t("Unknown");
}

async function fillVersion(root) {
    const cell = (name) => root.querySelector(`[data-about="${name}"]`);
    try {
        const facts = await api.get("/system/about/version");
        cell("headline").textContent = `${t("Version")} ${facts.version}`;
        for (const name of ["copyright", "app_name", "version", "git_commit", "build_time", "platform"]) {
            cell(name).textContent = facts[name] || "--";
        }
        const devices = { "Processor": t("Processor"), "NVIDIA graphics card": t("NVIDIA graphics card") };
        cell("compute_device").textContent = devices[facts.compute_device] ?? "--"; // found out after the start
    } catch (error) {
        console.warn("[About] No version:", error.message);
        cell("headline").textContent = t("Load failed");
    }
}

async function showPerformance(place) {
    try {
        const { memory_mb, cpu_percent, uptime_secs } = await host.invoke("get_performance_metrics_command");
        const rows = [
            // 0 means that it was not measured.
            ["Memory Usage", memory_mb > 0 && `${memory_mb.toFixed(1)} MB`],
            ["CPU Usage", cpu_percent > 0 && `${cpu_percent.toFixed(1)}%`],
            ["Uptime", formatUptime(uptime_secs)],
        ].filter(([, value]) => value);
        if (rows.length === 0) return;
        fill(place, html`
            <h3 class="card__title">${t("Performance")}</h3>
            <table class="data-table">
                ${rows.map(([label, value]) => html`<tr><th>${t(label)}</th><td>${value}</td></tr>`)}
            </table>`);
        place.hidden = false;
    } catch (error) {
        console.warn("[About] No performance figures:", error);
    }
}

// "1h 2m 5s"; hours and minutes only when there are some.
function formatUptime(seconds) {
    const whole = Math.floor(seconds);
    const parts = [
        [Math.floor(whole / 3600), "h"],
        [Math.floor((whole % 3600) / 60), "m"],
    ].filter(([count]) => count > 0);
    return [...parts, [whole % 60, "s"]].map(([count, unit]) => count + unit).join(" ");
}
