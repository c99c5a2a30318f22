// The pages' copy of the configuration.

window._settingsData = {}; // what was last loaded
let settingsLoaded = false; // whether the last load succeeded

async function loadSettingsData() {
    try {
        window._settingsData = await api.get("/system/config");
        settingsLoaded = true;
    } catch (error) {
        settingsLoaded = false;
        showError(displayError(error, t("Failed to load settings")), "settings", { error });
    }
    applyAppearance(window._settingsData);
}
