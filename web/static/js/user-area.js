// The left of the header: who is signed in, with picture and menu.

const HELP_CENTER = "https://lumastra.example/lumastra/manual/";
const MAKER_WEBSITE = "https://lumastra.example/";

function attachUserArea() {
    document.getElementById("userAvatar").addEventListener("click", toggleUserMenu);
    document.getElementById("sidebarUserPlan").addEventListener("click", signInHere);
    document.getElementById("helpLink").addEventListener("click", openHelpCenter); // also for who has no menu
    document.getElementById("websiteLink").addEventListener("click", () => openOutside(MAKER_WEBSITE));
    subscribe(drawAvatar);
    window.addEventListener("langchange", refreshUserArea);
}

// The page then shows what belongs to the account; a form that is being filled in stays.
async function signInHere() {
    if ((await requireLogin()) && !document.querySelector("#app form")) router.dispatch();
}

function toggleUserMenu() {
    const item = (action, picture, label) => html`
        <button type="button" class="context-menu__item" role="menuitem" data-action="${action}">
            ${ICONS[picture]}${t(label)}
        </button>`;
    openMenu(document.getElementById("userAvatar"), {
        label: t("User menu"),
        className: "user-menu",
        content: [item("help", "question", "Help Center"), html`<div class="context-menu__divider"></div>`, item("logOut", "lock", "Log Out")],
        actions: { help: openHelpCenter, logOut: handleLogout },
    });
}

// Shows who is signed in now; called whenever that may have changed.
function refreshUserArea() {
    const isSignedIn = Boolean(api.token);
    const plan = document.getElementById("sidebarUserPlan");
    document.getElementById("userAvatar").hidden = !isSignedIn;
    plan.hidden = isSignedIn;
    plan.textContent = `${t("Login")} / ${t("Register")}`;
    const name = isSignedIn ? displayName() || t("Logged in") : t("Not logged in");
    document.getElementById("sidebarUserEmail").textContent = name;
    if (isSignedIn) drawAvatar();
}

function displayName() {
    const { nickname, email } = state.user ?? {};
    return nickname?.trim() || (email || localStorage.getItem("user_email") || "").split("@")[0];
}

// With {type, value} of the picture, or nothing: then it is asked for.
async function initUserAvatar(avatarData) {
    refreshUserArea();
    if (!api.token) return;
    let avatar = avatarData;
    if (!avatar?.type) {
        avatar = await api.whileSignedIn(api.avatar.getCurrent()).catch((error) => {
            console.warn("[User] No avatar:", error.message);
            return null;
        });
    }
    setState("avatar", avatar);
}

let avatarProbe = null; // an earlier one that loads late no longer counts

// The first letter of the name until a picture has really loaded.
function drawAvatar() {
    const avatar = document.getElementById("userAvatar");
    const letter = document.getElementById("avatarLetter");
    letter.textContent = (displayName()[0] ?? "?").toUpperCase();
    avatar.title = state.user?.email ?? "";
    avatar.setAttribute("aria-label", t("User menu"));
    const address = api.avatar.getAvatarUrl(state.avatar?.type, state.avatar?.value, true);
    const showPicture = (isThere) => {
        avatar.style.backgroundImage = isThere ? `url("${encodeURI(address)}")` : "";
        avatar.classList.toggle("user-avatar--picture", isThere);
        letter.hidden = isThere;
    };
    avatarProbe = address ? new Image() : null;
    if (!address) {
        showPicture(false);
        return;
    }
    const probe = avatarProbe;
    probe.onload = () => probe === avatarProbe && showPicture(true);
    probe.onerror = () => probe === avatarProbe && showPicture(false);
    probe.src = address;
}

// Signed out means that the native side has forgotten the token: else the next start would be signed in again.
async function handleLogout() {
    try {
        await api.post("/user/logout");
    } catch (error) {
        toast(displayError(error, t("Logout failed")), "error");
        return;
    }
    forgetUser();
    toast(t("Logged out"));
    router.navigate("/");
}

function forgetUser() {
    api.clearToken();
    localStorage.removeItem("user_email");
    setState("user", null);
    setState("avatar", null);
    refreshUserArea();
}

// Those of an account wait for its next sign-in.
function hasHiddenProjects() {
    return !api.token && localStorage.getItem("has_account") === "1";
}

function helpCenterUrl() {
    return HELP_CENTER + (I18N.getLang().startsWith("zh") ? "zh/" : "");
}

function openHelpCenter() {
    openOutside(helpCenterUrl());
}

async function openOutside(address) {
    try {
        await NativeBridge.openUrl(address);
    } catch (error) {
        console.warn("[Shell] The browser did not open:", error);
        window.open(address, "_blank", "noopener");
        toast(tf("The browser did not open. The address is {0}", [address]), "warning");
    }
}
