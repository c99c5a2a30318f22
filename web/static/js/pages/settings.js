// The settings page.

let activeSettingsTab = "general";

const EXPERIMENTAL_FEATURES = [
    ["enable_subtitle_remove", "Subtitle Removal", "Remove hardcoded subtitles from videos using AI inpainting."],
    ["enable_video_dub", "Video Dub", "Re-voice videos with different languages while preserving background music."],
    ["enable_video_subtitle", "Video Subtitle", "Burn subtitles into videos without translation."],
    ["enable_video_download", "Video Download", "Download videos from YouTube, TikTok, Instagram, and more"],
];

const STORAGE_FOLDERS = [
    ["models_dir", "Model Storage Path"],
    ["project_storage_path", "Project Storage Path"],
];

async function renderSettings() {
    await whileOpen(loadSettingsData());
    const { root } = showPage(
        html`
            <div class="page settings-page">
                ${Segmented.render({
                    items: [
                        { id: "general", label: t("General"), icon: ICONS.gear },
                        {
                            id: "video-download",
                            label: t("Video Download"),
                            icon: ICONS.download,
                            hidden: !window._settingsData.enable_video_download,
                        },
                        { id: "account", label: t("Account"), icon: ICONS.lock },
                    ],
                    activeId: activeSettingsTab,
                    label: t("Settings"),
                })}
                <div data-panel="general">
                    ${appearanceSettings()}
                    ${languageSettings()}
                    ${privacySettings()}
                    ${storageSettings()}
                    ${experimentalSettings()}
                </div>
                <div data-panel="video-download"><div id="downloadSettings">${t("Loading...")}</div></div>
                <div data-panel="account">${api.token ? accountSettings() : signedOutSettings()}</div>
                <footer class="settings-links">
                    <a class="link" href="#/about">${t("About")}</a>
                    <a class="link" href="#/privacy">${t("Privacy Policy")}</a>
                    <a class="link" href="#/terms">${t("Terms of Service")}</a>
                </footer>
            </div>`,
        { actions: SETTINGS_ACTIONS, onLeave: saveDownloadSettings },
    );
    Segmented.wire(root, { onPick: switchSettingsTab });
    if (api.token) showSettingsAvatar();
    await showDownloadTab();
}

const SETTINGS_ACTIONS = {
    ...DOWNLOAD_SETTINGS_ACTIONS,
    theme: (card) => setTheme(card.dataset.theme),
    font: (card) => {
        setFont(card.dataset.value);
        drawFontCards();
    },
    customFont: openFontDialog,
    openFolder: (button) => openStorageFolder(button.dataset.key),
    signIn: () => signInHere(),
    editNickname: () => toggleNicknameEditor(true),
    cancelNickname: () => toggleNicknameEditor(false),
    saveNickname,
    changeAvatar: toggleAvatarPanel,
    pickAvatar: (button) => choosePresetAvatar(button.dataset.value),
    uploadAvatar,
    changePassword: openPasswordDialog,
    accent: (select) => setAccent(select.value),
    language: (select) => I18N.setLang(select.value), // the router draws the page again
    errorReporting: saveErrorReporting,
    experimental: saveExperimentalFeatures,
};

function switchSettingsTab(id) {
    activeSettingsTab = id;
    const page = document.querySelector(".settings-page");
    Segmented.setActive(page, { activeId: id });
    for (const panel of page.querySelectorAll("[data-panel]")) panel.hidden = panel.dataset.panel !== id;
}

// Only while downloads are switched on.
async function showDownloadTab() {
    const isOn = window._settingsData.enable_video_download === true;
    document.querySelector(".settings-page [data-tab=video-download]").classList.toggle("hidden", !isOn);
    switchSettingsTab(!isOn && activeSettingsTab === "video-download" ? "general" : activeSettingsTab);
    if (isOn) await showDownloadSettings();
}

function settingsCard(title, content, help = "") {
    return html`
        <section class="card">
            <h2 class="card__title">${t(title)}</h2>
            ${help ? html`<p class="form-help settings-intro">${t(help)}</p>` : ""}
            ${content}
        </section>`;
}

// --- General ---

function appearanceSettings() {
    const themes = Object.entries(THEME_CHOICES).map(([key, label]) => html`
        <button type="button" class="choice-card theme-option ${state.theme === key ? "selected" : ""}"
            data-action="theme" data-theme="${key}" aria-pressed="${state.theme === key}">
            <span class="theme-option__picture theme-option__picture--${key}"></span>${t(label)}
        </button>`);
    return settingsCard(
        "Appearance",
        html`<div class="choice-cards form-group">${themes}</div>
        ${selectField({
            id: "accentSelect",
            label: t("Accent Color"),
            choices: translated(Object.entries(ACCENT_CHOICES)),
            value: state.accent,
            attributes: html`data-action="accent"`,
        })}
        <div class="form-label form-label-row">${t("Interface Font")}</div>
        <div class="choice-cards" id="fontCards">${fontCards()}</div>`,
    );
}

function fontCards() {
    const family = specificFontFamily(state.font);
    const presets = FONT_CHOICES.map((choice) => html`
        <button type="button" class="choice-card ${state.font === choice.key ? "selected" : ""}" data-action="font"
            data-value="${choice.key}" aria-pressed="${state.font === choice.key}" ${fontPresetStyle(choice.key)}>${fontChoiceLabel(choice)}</button>`);
    const custom = html`
        <button type="button" class="choice-card ${family ? "selected" : ""}" data-action="customFont" aria-pressed="${Boolean(family)}"
            ${family ? fontFamilyStyleAttr(family) : ""}>
            <span class="truncate">${family || t("Custom…")}</span>
        </button>`;
    return [...presets, custom];
}

function drawFontCards() {
    const cards = document.getElementById("fontCards");
    if (cards) fill(cards, fontCards());
}

// A font is in force as soon as it is clicked; everything but "OK" goes back to the one before.
async function openFontDialog() {
    const before = state.font;
    let isKept = false;
    let filter = before.startsWith(CUSTOM_FONT_PREFIX) ? specificFontFamily(before) : "";
    const dialog = createModal({
        title: t("Interface Font"),
        body: html`
            <input type="search" class="form-input" value="${filter}"
                placeholder="${t("Search fonts…")}" aria-label="${t("Search fonts…")}">
            <div class="font-list"></div>`,
        footer: html`
            <button type="button" class="btn btn-secondary" data-modal-close>${t("Cancel")}</button>
            <button type="button" class="btn btn-primary" data-action="keep">${t("OK")}</button>`,
        onClose: () => {
            if (!isKept) setFont(before);
            drawFontCards();
        },
    });
    const list = dialog.body.querySelector(".font-list");
    const draw = () => {
        fill(list, fontFamilyRows(filter));
    };
    dialog.body.querySelector("input").addEventListener("input", (event) => {
        filter = event.target.value;
        draw();
    });
    onActions(dialog.modal, {
        family: (row) => {
            setSystemFont(row.dataset.value);
            draw();
        },
        typed: (row) => {
            setCustomFont(row.dataset.value);
            draw();
        },
        keep: () => {
            isKept = true;
            dialog.close();
        },
    });
    draw();
    await loadSystemFonts();
    draw();
}

function languageSettings() {
    return settingsCard(
        "Language",
        selectField({
            id: "languageSelect",
            label: t("System Language"),
            choices: Object.entries(LANGUAGES),
            value: I18N.getLang(),
            attributes: html`data-action="language"`,
        }),
    );
}

function privacySettings() {
    const isOn = window._settingsData.error_reporting_consent === true;
    const help = "Keeps a report of every error on this computer, which helps to find the cause. Nothing is sent.";
    return settingsCard("Privacy", settingsSwitch("errorReporting", "error_reporting_consent", "Auto error reporting", help, isOn));
}

function settingsSwitch(action, name, label, help, isOn) {
    return html`
        <label class="form-checkbox settings-switch">
            <input type="checkbox" name="${name}" data-action="${action}" ${isOn ? "checked" : ""}
                ${settingsLoaded ? "" : "disabled"}>
            <span>${t(label)}<span class="form-help">${t(help)}</span></span>
        </label>`;
}

async function saveErrorReporting(box) {
    const isOn = box.checked;
    try {
        await api.put("/system/config", { error_reporting_consent: isOn });
    } catch (error) {
        box.checked = !isOn;
        toast(displayError(error, t("Save failed")), "error");
        return;
    }
    window._settingsData.error_reporting_consent = isOn;
    window.autoErrorCollector.setConsent(isOn);
    toast(isOn ? t("Error reporting enabled") : t("Error reporting disabled"), "info");
}

// The program decides where its files lie; here the user sees where that is.
function storageSettings() {
    const rows = STORAGE_FOLDERS.map(([key, label]) => {
        const folder = window._settingsData[key];
        return html`
            <div class="form-group">
                <label class="form-label" for="${key}">${t(label)}</label>
                <div class="form-row">
                    <input class="form-input" id="${key}" value="${folder}"
                        placeholder="${t("Auto-detect")}" readonly>
                    <button type="button" class="btn btn-secondary" data-action="openFolder" data-key="${key}"
                        ${folder ? "" : "disabled"}>${t("Open Folder")}</button>
                </div>
            </div>`;
    });
    return settingsCard("Storage Paths", rows);
}

async function openStorageFolder(key) {
    try {
        await NativeBridge.openDirectory(window._settingsData[key]);
    } catch (error) {
        toast(displayError(error, t("Open failed")), "error");
    }
}

function experimentalSettings() {
    const switches = EXPERIMENTAL_FEATURES.map(([key, label, help]) =>
        settingsSwitch("experimental", key, label, help, window._settingsData[key] === true),
    );
    const help = "These features are still in development and may be unstable.";
    return settingsCard("Experimental Features", switches, help);
}

async function saveExperimentalFeatures(box) {
    const isOn = box.checked;
    const updates = { [box.name]: isOn };
    try {
        await api.put("/system/config", updates);
    } catch (error) {
        box.checked = !isOn;
        toast(displayError(error, t("Save failed")), "error");
        return;
    }
    Object.assign(window._settingsData, updates);
    _applyExperimentalFeatures();
    toast(t("Settings saved successfully"));
    if (box.name === "enable_video_download" && box.isConnected) await showDownloadTab();
}

// --- Account ---

function signedOutSettings() {
    return html`
        <section class="card empty-state">
            ${ICONS.emptyState}
            <p>${t("Not logged in")}</p>
            <button type="button" class="btn btn-primary" data-action="signIn">${t("Login")}</button>
        </section>`;
}

function accountSettings() {
    return [
        settingsCard(
            "Nickname",
            html`<div class="form-row settings-value" data-part="nickname">
                <span class="truncate">${displayName()}</span>
                <button type="button" class="btn btn-secondary btn-sm" data-action="editNickname">${t("Edit")}</button>
            </div>
            <form data-part="nicknameEditor" data-action="saveNickname" hidden>
                <div class="form-row">
                    <input class="form-input" maxlength="30" aria-label="${t("Nickname")}">
                    <button type="submit" class="btn btn-primary">${t("Save")}</button>
                    <button type="button" class="btn btn-secondary" data-action="cancelNickname">${t("Cancel")}</button>
                </div>
                <p class="form-error" role="alert"></p>
            </form>`,
        ),
        settingsCard(
            "Avatar",
            html`<div class="form-row settings-value">
                <span class="settings-avatar" id="settingsAvatar"></span>
                <button type="button" class="btn btn-secondary btn-sm" data-action="changeAvatar">
                    ${t("Change Avatar")}
                </button>
            </div>
            <div data-part="avatars" hidden>
                <div class="avatar-grid"></div>
                <button type="button" class="btn btn-secondary" data-action="uploadAvatar">
                    ${t("Upload Custom Avatar")}
                </button>
                <p class="form-help">${t("Supports PNG/JPG/WEBP, max 2MB")}</p>
            </div>`,
        ),
        settingsCard(
            "Account Security",
            html`<button type="button" class="btn btn-secondary" data-action="changePassword">${t("Change Password")}</button>`,
        ),
    ];
}

function settingsPart(name) {
    return document.querySelector(`.settings-page [data-part="${name}"]`);
}

function toggleNicknameEditor(isOpen) {
    settingsPart("nickname").hidden = isOpen;
    const editor = settingsPart("nicknameEditor");
    editor.hidden = !isOpen;
    editor.querySelector(".form-error").textContent = "";
    if (!isOpen) return;
    const field = editor.querySelector("input");
    field.value = displayName();
    field.select();
}

async function saveNickname(editor) {
    try {
        const nickname = editor.querySelector("input").value.trim();
        const answer = await api.whileSignedIn(api.put("/user/nickname", { nickname }));
        if (!answer?.success) throw Object.assign(new Error(answer?.message ?? ""), { error_code: answer?.error_code });
        setState("user", { ...state.user, nickname: answer.nickname });
        refreshUserArea();
        toast(t("Nickname saved"));
        if (!settingsPart("nickname")) return; // the user has gone elsewhere
        settingsPart("nickname").firstElementChild.textContent = displayName();
        toggleNicknameEditor(false);
    } catch (error) {
        const reason = errorText(error) || error.error_code ? displayError(error) : t("Save failed");
        if (editor.isConnected) editor.querySelector(".form-error").textContent = reason;
        else toast(reason, "error");
    }
}

function showSettingsAvatar() {
    const address = api.avatar.getAvatarUrl(state.avatar?.type, state.avatar?.value, true);
    const preview = document.getElementById("settingsAvatar");
    if (!preview) return; // the user has gone elsewhere
    preview.style.backgroundImage = address ? `url("${encodeURI(address)}")` : "";
    for (const button of document.querySelectorAll(".avatar-grid button")) {
        button.setAttribute("aria-pressed", button.dataset.value === state.avatar?.value);
    }
}

async function toggleAvatarPanel() {
    const panel = settingsPart("avatars");
    panel.hidden = !panel.hidden;
    const grid = panel.querySelector(".avatar-grid");
    if (panel.hidden || grid.childElementCount > 0) return;
    const names = await api.avatar.getPresets();
    fill(grid, names
        .map((name) => html`
            <button type="button" data-action="pickAvatar" data-value="${name}"
                aria-label="${name.replace(/\.png$/, "")}">
                <img src="${api.avatar.getAvatarUrl("preset", name, true)}" alt="">
            </button>`));
    showSettingsAvatar();
}

async function choosePresetAvatar(value) {
    const before = state.avatar;
    const choice = { type: "preset", value };
    setState("avatar", choice);
    showSettingsAvatar();
    try {
        await api.avatar.setCurrent("preset", value);
    } catch (error) {
        if (state.avatar !== choice) return; // another one was chosen meanwhile
        setState("avatar", before);
        showSettingsAvatar();
        showModal(t("Error"), displayError(error, t("Failed to set avatar")), "error");
    }
}

async function uploadAvatar() {
    const file = await host.invoke("browse_image_file");
    if (!file) return;
    try {
        const picture = await (await fetch(host.fileUrl(file))).blob();
        if (picture.size > 2 * 1024 * 1024) {
            showModal(t("Upload Failed"), t("File size cannot exceed 2MB"), "error");
            return;
        }
        toast(t("Uploading..."), "info");
        const answer = await api.whileSignedIn(api.avatar.upload(file));
        setState("avatar", { type: "custom", value: answer.avatar_value ?? answer.avatar_url });
        showSettingsAvatar();
        toast(t("Avatar uploaded successfully"));
    } catch (error) {
        showModal(t("Error"), displayError(error, t("Upload Failed")), "error");
    }
}

// --- Password ---

function openPasswordDialog() {
    const dialog = createModal({
        title: t("Change Password"),
        body: html`
            <form id="passwordForm" data-action="change" novalidate>
                ${passwordField({
                    id: "currentPassword",
                    label: t("Current Password"),
                    attributes: html`autocomplete="current-password"`,
                })}
                ${passwordField({ id: "newPassword", label: t("New Password"), placeholder: t(PASSWORD_HINT) })}
                ${passwordField({
                    id: "repeatedPassword",
                    label: t("Confirm New Password"),
                    placeholder: t("Please re-enter new password"),
                })}
            </form>`,
        footer: html`
            <button type="button" class="btn btn-secondary" data-modal-close>${t("Cancel")}</button>
            <button type="submit" form="passwordForm" class="btn btn-primary">${t("Confirm Change")}</button>`,
        closeOnOverlay: false,
    });
    onActions(dialog.modal, { reveal: revealPassword, change: () => submitPassword(dialog) });
}

async function submitPassword(dialog) {
    const value = (id) => document.getElementById(id).value;
    const isComplete = showFieldProblems({
        currentPassword: value("currentPassword") ? null : "Enter current password",
        newPassword: passwordProblemOf(value("newPassword"), "Please enter new password"),
        repeatedPassword: repetitionProblem(
            value("newPassword"),
            value("repeatedPassword"),
            "Please confirm new password",
        ),
    });
    if (!isComplete) return;
    const endWork = startWork(dialog.footer.querySelector(".btn-primary"), "Submitting...");
    try {
        await api.post("/user/change-password", {
            old_password: value("currentPassword"),
            new_password: value("newPassword"),
        });
    } catch (error) {
        showPasswordFailure(error);
        endWork();
        return;
    }
    dialog.close();
    toast(t("Password changed successfully"));
    // The service has ended every earlier sign-in.
    await api.post("/user/logout").catch(() => {});
    forgetUser();
    setTimeout(() => router.navigate("/login"), 600);
}

function showPasswordFailure(error) {
    const text = refusalWords(error);
    if (/old.*password|password.*old|current.*incorrect|incorrect.*current/i.test(text)) {
        showFieldError("currentPassword", t("Current password is incorrect"));
    } else if (/length|complexity|at least/i.test(text)) {
        showFieldError("newPassword", t(WEAK_PASSWORD));
    } else {
        showErrorModal(t("Failed to change password"), displayError(error));
    }
}
